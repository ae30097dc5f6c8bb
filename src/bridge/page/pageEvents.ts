// Events that the bridge raises in the page, for whoever listens on its window.

export function dispatchToMainWorld(name: string, detail?: unknown): void {
  window.dispatchEvent(new CustomEvent(name, { detail }));
}
