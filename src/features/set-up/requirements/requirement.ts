// What a piece of work can't do without: a connector, keys in the agent's environment, a program, a Python package.

export type DependencyRequirement =
  | { readonly kind: 'connector'; readonly id: string }
  | { readonly kind: 'credential'; readonly service: 'env'; readonly fields: readonly string[] }
  | { readonly kind: 'command'; readonly name: string }
  /** The package's name, where it isn't the module's. */
  | { readonly kind: 'python'; readonly module: string; readonly package?: string };

const MOST_FIELDS = 10;
const CONNECTOR_ID = /^[A-Za-z\d][\w.-]{0,63}$/;
const VARIABLE = /^[A-Z_][A-Z\d_]{0,63}$/;
const COMMAND = /^[A-Za-z\d][\w.+-]{0,63}$/;
const MODULE = /^[A-Za-z_]\w{0,63}$/;

/** The same for the same need. */
export function requirementKey(requirement: DependencyRequirement): string {
  switch (requirement.kind) {
    case 'connector':
      return `connector:${requirement.id}`;
    case 'credential':
      return `env:${requirement.fields.join()}`;
    case 'command':
      return `command:${requirement.name}`;
    case 'python':
      return `python:${requirement.module}`;
  }
}

// Names come from what tools said. What is none gives nothing.

export const connectorNeed = (id: string): readonly DependencyRequirement[] =>
  CONNECTOR_ID.test(id) ? [{ kind: 'connector', id }] : [];

export function variablesNeed(names: readonly string[]): readonly DependencyRequirement[] {
  const fields = [...new Set(names.filter((name) => VARIABLE.test(name)))].slice(0, MOST_FIELDS);
  return fields.length > 0 ? [{ kind: 'credential', service: 'env', fields }] : [];
}

export const commandNeed = (name: string): readonly DependencyRequirement[] =>
  COMMAND.test(name) ? [{ kind: 'command', name }] : [];

/** Packages whose name isn't that of their module. */
const packages: Readonly<Record<string, string>> = {
  bs4: 'beautifulsoup4',
  cv2: 'opencv-python',
  dateutil: 'python-dateutil',
  docx: 'python-docx',
  dotenv: 'python-dotenv',
  fitz: 'PyMuPDF',
  PIL: 'Pillow',
  pptx: 'python-pptx',
  sklearn: 'scikit-learn',
  yaml: 'PyYAML',
};

export function pythonNeed(dotted: string): readonly DependencyRequirement[] {
  const [module = ''] = dotted.split('.');
  if (!MODULE.test(module)) return [];
  const name = Object.hasOwn(packages, module) ? packages[module] : undefined;
  return [{ kind: 'python', module, ...(name && { package: name }) }];
}
