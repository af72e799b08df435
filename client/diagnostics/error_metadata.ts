const metadataByError = new WeakMap<Error, unknown>();

/** Attaches what belongs to an error without changing it, such as the batch that could not be written. */
export function setErrorMetadata(error: Error, value: unknown): void {
  metadataByError.set(error, value);
}

export function getErrorMetadata(error: unknown): unknown {
  return error instanceof Error ? metadataByError.get(error) : undefined;
}
