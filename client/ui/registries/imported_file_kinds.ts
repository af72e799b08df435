/** Files that become documents without further questions, such as PDFs. Those that ask first stand in the import dialog itself. */
export interface ImportedFileKind {
  getLabel(): string;
  /** In lower case, with their dot. */
  endings: readonly string[];
  open(files: File[]): Promise<void>;
}

const kinds: ImportedFileKind[] = [];

export const importedFileKinds = {
  add: (kind: ImportedFileKind): void => void kinds.push(kind),
  all: (): readonly ImportedFileKind[] => kinds,
};
