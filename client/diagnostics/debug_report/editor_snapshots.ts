const MOST_EDITORS = 8;
const providers = new Set<() => Record<string, unknown>>();

/** For an editor on screen: what a debug report says of it, never its text. Answers the way to end that. */
export function registerEditorDebugSnapshot(provider: () => Record<string, unknown>): () => void {
  providers.add(provider);
  return () => void providers.delete(provider);
}

export function readEditorDebugSnapshots(): { mountedEditors: number; editors: Record<string, unknown>[] } {
  const editors = [...providers].slice(0, MOST_EDITORS).map((read) => {
    try {
      return read();
    } catch {
      return { unavailable: true };
    }
  });
  return { mountedEditors: providers.size, editors };
}
