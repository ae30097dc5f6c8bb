// Reads a shell command in full.

export interface CommandSegment {
  readonly text: string;
  readonly tokenVariants: readonly (readonly string[])[];
  readonly program: string;
  readonly args: readonly string[];
  readonly privileged: boolean;
  readonly source: 'top' | 'unwrapped' | 'inner' | 'fragment';
}

export interface CommandAnalysis {
  readonly pipelines: readonly string[];
  readonly segments: readonly CommandSegment[];
  readonly opaque: readonly string[];
}
