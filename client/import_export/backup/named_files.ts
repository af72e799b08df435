import { LOCAL_FILE_PLACEHOLDER } from "#client/model/files/stored_files.ts";
import { powerupSlotStoreKey } from "#client/model/powerups/registry.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { StoredDocument } from "#client/records/document_fields.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";

const SOUND_FILES = powerupSlotStoreKey(
  BuiltInPowerupCode.AudioRecording,
  PowerupSlotCodes.AudioRecording.AudioFileNames,
);
const fileNames = new RegExp(`${LOCAL_FILE_PLACEHOLDER}([\\w-]+(?:\\.\\w+)?)`, "g");

export const fileNamesIn = (text: string) => [...text.matchAll(fileNames)].map(([, name]) => name!);

/** `text`: the documents as JSON. */
export const filesNamedBy = (documents: readonly StoredDocument[], text = JSON.stringify(documents)): string[] => [
  ...fileNamesIn(text),
  ...documents.flatMap(soundFilesOf),
];

/** A database comes without the files of its notes, which lie beside it. */
export class MissingFiles {
  private readonly names = new Set<string>();
  private readonly here: ReadonlySet<string> | undefined;

  /** `here`: the names of those that are here. Without them nothing is looked for. */
  constructor(here: readonly string[] | undefined) {
    this.here = here && new Set(here);
  }

  get count(): number {
    return this.names.size;
  }

  lookIn(notes: readonly StoredDocument[]): void {
    if (!this.here) return;
    for (const name of filesNamedBy(notes)) if (!this.here.has(name)) this.names.add(name);
  }
}

/** A recording lists the bare names of its files. */
export function soundFilesOf(document: StoredDocument): string[] {
  const listed = (document as Partial<ZibDocument>)[ZibFieldKeys.POWERUP_SLOTS]?.[SOUND_FILES]?.v;
  return listed ? (JSON.stringify(listed).match(/[\w-]+\.\w+/g) ?? []) : [];
}
