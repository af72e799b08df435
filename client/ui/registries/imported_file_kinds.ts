import type { ZibObject } from "#client/model/zib/zib_object.ts";

/**
 * Files that become sources without further questions: documents that stand for what one reads or hears, such as PDFs.
 * Those that ask first stand in the import dialog itself.
 */
export interface ImportedFileKind {
  getLabel(): string;
  /** In lower case, with their dot. */
  endings: readonly string[];
  /** Reactive. Some need a server. */
  isAvailable?(): boolean;
  /**
   * A document at the top level, which nobody has opened yet. Nothing when the person changes their mind. A failure has a text for
   * people, and leaves nothing.
   */
  makeSource(file: File, knowledgeBaseId?: string): Promise<ZibObject | undefined>;
}

const kinds: ImportedFileKind[] = [];

export const importedFileKinds = {
  add: (kind: ImportedFileKind): void => void kinds.push(kind),
  all: (): readonly ImportedFileKind[] => kinds.filter(({ isAvailable }) => isAvailable?.() !== false),
  of: (file: File): ImportedFileKind | undefined => importedFileKinds.all().find((kind) => hasEnding(file, kind)),
};

export const hasEnding = ({ name }: File, { endings }: Pick<ImportedFileKind, "endings">): boolean =>
  endings.some((ending) => name.toLowerCase().endsWith(ending));
