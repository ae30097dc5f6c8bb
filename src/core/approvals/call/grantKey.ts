// The key under which a person's grant is remembered for the rest of a session.

export function approvalKindKey(toolName: string, subject: string, _options: { readonly cwd?: string } = {}): string {
  return `${toolName.trim().toLowerCase()}:exact:${subject}`;
}
