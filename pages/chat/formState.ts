// A form that somebody is filling in. What was typed stays when the form is asked for again.

import { computed, reactive, watch } from 'vue';
import type { Loose } from '../../src/base/loose.ts';
import { answerOf, type FormField, fieldsOf } from './formFields.ts';

export interface FormState {
  readonly fields: readonly FormField[];
  readonly entered: Record<string, string | boolean>;
  answer(): Loose;
}

export function formState(schema: () => Loose): FormState {
  const fields = computed(() => fieldsOf(schema()));
  const entered = reactive<Record<string, string | boolean>>({});
  watch(
    fields,
    (now) => {
      for (const { name, usual } of now) entered[name] ??= usual;
    },
    { immediate: true },
  );
  return reactive({ fields, entered, answer: () => answerOf(fields.value, entered) });
}
