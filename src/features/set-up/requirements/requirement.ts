// What a piece of work can't do without: a connector, keys in the agent's environment, a mailbox, a program, a Python package,
// a data source of the company, or something that only the customer has.

export type DependencyRequirement =
  | { readonly kind: 'connector'; readonly id: string }
  | { readonly kind: 'data_source'; readonly id: string }
  | { readonly kind: 'customer_input'; readonly id: string; readonly items: readonly string[] }
  /** An account to send mail from. */
  | { readonly kind: 'credential'; readonly service: 'mail' }
  | { readonly kind: 'credential'; readonly service: 'env'; readonly fields: readonly string[] }
  | { readonly kind: 'command'; readonly name: string }
  /** The package's name, where it isn't the module's. */
  | { readonly kind: 'python'; readonly module: string; readonly package?: string };

const MOST_FIELDS = 10;
const LONGEST_ITEM = 120;
const CONNECTOR_ID = /^[A-Za-z\d][\w.-]{0,63}$/;
const VARIABLE = /^[A-Z_][A-Z\d_]{0,63}$/;
const COMMAND = /^[A-Za-z\d][\w.+-]{0,63}$/;
const MODULE = /^[A-Za-z_]\w{0,63}$/;

/** The same for the same need. */
export function requirementKey(requirement: DependencyRequirement): string {
  switch (requirement.kind) {
    case 'connector':
    case 'data_source':
    case 'customer_input':
      return `${requirement.kind}:${requirement.id}`;
    case 'credential':
      return requirement.service === 'mail' ? 'mail' : `env:${requirement.fields.join()}`;
    case 'command':
      return `command:${requirement.name}`;
    case 'python':
      return `python:${requirement.module}`;
  }
}

// Names come from workflows and from what tools said. What is none gives nothing.

export const connectorNeed = (id: string): readonly DependencyRequirement[] =>
  CONNECTOR_ID.test(id) ? [{ kind: 'connector', id }] : [];

export const dataSourceNeed = (id: string): readonly DependencyRequirement[] =>
  CONNECTOR_ID.test(id) ? [{ kind: 'data_source', id }] : [];

export const mailNeed: DependencyRequirement = { kind: 'credential', service: 'mail' };

export function customerInputNeed(id: string, asked: readonly string[]): readonly DependencyRequirement[] {
  const labels = asked.map((item) => item.trim().slice(0, LONGEST_ITEM)).filter(Boolean);
  const items = [...new Set(labels)].slice(0, MOST_FIELDS);
  return CONNECTOR_ID.test(id) && items.length > 0 ? [{ kind: 'customer_input', id, items }] : [];
}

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

const PACKAGE = /^[A-Za-z\d][\w.-]{0,80}$/;

export function pythonNeed(dotted: string, called = ''): readonly DependencyRequirement[] {
  const [module = ''] = dotted.split('.');
  if (!MODULE.test(module)) return [];
  const known = Object.hasOwn(packages, module) ? packages[module] : undefined;
  const name = PACKAGE.test(called) ? called : known;
  return [{ kind: 'python', module, ...(name && { package: name }) }];
}
