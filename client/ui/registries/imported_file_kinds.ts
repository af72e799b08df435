import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";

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
  /** By a server, which may take long. A question comes first where notes are only on this computer. */
  isConverted?: boolean;
  /**
   * A document at the top level, which nobody has opened yet. Nothing when the person changes their mind. A failure has a text for
   * people, and leaves nothing.
   */
  makeSource(file: File, knowledgeBaseId?: string): Promise<ZibObject | undefined>;
  /** The one that was made of the same file before, for a document that gets it among its sources. */
  findSource?(file: File, document: ZibObject): Promise<ZibObject | undefined>;
}

const kinds: ImportedFileKind[] = [];

export const importedFileKinds = {
  add: (kind: ImportedFileKind): void => void kinds.push(kind),
  all: (): readonly ImportedFileKind[] => kinds.filter(({ isAvailable }) => isAvailable?.() !== false),
  of: (file: File): ImportedFileKind | undefined => importedFileKinds.all().find((kind) => hasEnding(file, kind)),

  /** For others a question comes first, or a server is waited for. */
  isTakenAsItIs(file: File): boolean {
    const kind = importedFileKinds.of(file);
    return kind !== undefined && !kind.isConverted;
  },

  /** A window that closes meanwhile waits until they are in the notes, but not for an answer or a server. */
  whileAdding: <T>(files: readonly File[], adding: Promise<T>): Promise<T> =>
    files.every(importedFileKinds.isTakenAsItIs) ? unwrittenWork.during(adding) : adding,
};

export const hasEnding = ({ name }: File, { endings }: Pick<ImportedFileKind, "endings">): boolean =>
  endings.some((ending) => name.toLowerCase().endsWith(ending));
