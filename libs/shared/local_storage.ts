/** The page's local storage, or none: workers and Node have none, and a page may be refused its own. */
export function localStorageIfAny(): Storage | undefined {
  try {
    // Newer Node versions have a global of this name that warns when it is touched.
    return typeof document === "undefined" ? undefined : globalThis.localStorage;
  } catch {
    return undefined;
  }
}

export function readLocalStorage(key: string): string | null {
  return localStorageIfAny()?.getItem(key) ?? null;
}
