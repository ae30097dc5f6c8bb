// Where tasks can stand, as the last look at the list found it.

import { shallowRef } from 'vue';
import { t } from '../../src/base/texts/translate.ts';
import type { DepartmentSummary, WorkspaceSummary } from '../../src/bridge/requests/tasks.ts';

export interface Department extends DepartmentSummary {
  readonly workspaceId: string;
  /** Its name, after that of its workspace where there are several. */
  readonly fullName: string;
}

export const departments = shallowRef<readonly Department[]>([]);

export function keepDepartments(workspaces: readonly WorkspaceSummary[]): void {
  departments.value = workspaces.flatMap(({ id, name: workspace, departments: all }) =>
    all.map((department) => {
      const { name } = department;
      const fullName = workspaces.length > 1 ? t('{workspace}：{name}', { workspace, name }) : name;
      return { ...department, workspaceId: id, fullName };
    }),
  );
}
