/*
 * Keeps one note for each PDF file of a knowledge base and looks after its title. A note is looked
 * up by the address in its URL slot and made only when none has it, both under one lock. What the
 * file says of itself may then fill the title, author and keyword slots. A state on the note
 * records how far its title has come, and `canAdvanceTitleGenerationState` reads it to decide
 * whether another title may take over.
 */
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { timeOfField } from "#client/storage/documents/merging/edit_times.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { createDocument } from "../documents/new_documents.ts";
import { idForOnly } from "../zib/new_zib.ts";
import { getTinyGraphAsync, getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";

const POWERUP_CODE = BuiltInPowerupCode.UploadedFile;
const POWERUP_SLOTS = PowerupSlotCodes.UploadedFile;
const { KEY, TITLE_GENERATION_STATE } = ZibFieldKeys;

/** What the file says of itself. */
export interface PdfFileMetadata {
  info?: { Title?: unknown; Author?: unknown; Keywords?: unknown };
}

/** The notes that stand for PDF files. */
export const UploadedPDFPowerup = {
  POWERUP_CODE,
  POWERUP_SLOTS,

  /** One note stands for each file, with all that is marked in it. */
  getOrCreatePDFZibFromURL(url: string, owner = currentKnowledgeBaseId(), name: string): Promise<ZibObject> {
    // Looking up and creating share the lock. Otherwise two calls for one address could both find
    // nothing and both create a note.
    return withLock(`pdfZib:${owner}:${url}`, async () => (await findPdfZib(url, owner)) ?? create(url, owner, name));
  },

  async setUploadedPDFFileMetadata(pdfZib: ZibObject, { info = {} }: PdfFileMetadata): Promise<void> {
    const title = typeof info.Title === "string" ? info.Title.trim() : "";
    // A title that is missing, blank or not a string moves the state on and ends here, so author
    // and keywords are not stored either.
    if (!title) return setState(pdfZib, "MetadataAdded");
    if (pdfZib.getPowerupProperty(POWERUP_CODE, POWERUP_SLOTS.Title)) return;
    const setSlot = (slot: string, value: RichText) => pdfZib.setPowerupProperty(POWERUP_CODE, slot, value);
    // Matched anywhere in the title and in any case: "Microsoft Word - Plan" is passed over, yet
    // its author and keywords are still stored below.
    if (!titlesOfWriters.some((fragment) => title.toLowerCase().includes(fragment))) {
      await setSlot(POWERUP_SLOTS.Title, [title]);
      if (pdfZib[TITLE_GENERATION_STATE] !== "UserEdited") await setState(pdfZib, "MetadataAdded");
    }
    if (typeof info.Author === "string" && info.Author) await setSlot(POWERUP_SLOTS.Authors, [info.Author]);
    if (typeof info.Keywords === "string" && info.Keywords) await setSlot(POWERUP_SLOTS.Keywords, [info.Keywords]);
  },
};

/** What programs write there when nobody has named the file. */
const titlesOfWriters = [
  "untitled",
  "about:blank",
  "microsoft word",
  "powerpoint presentation",
  ".doc",
  ".indd",
  ".dvi",
  ".tex",
];

/** Whoever edits a title later than that has meant it. */
const EDITED_AFTER_MS = 1000;

/** Whether a title found by other means may take the place of the present one. */
export function canAdvanceTitleGenerationState(source: ZibObject, target: string): boolean {
  const state = source[TITLE_GENERATION_STATE];
  if (target === "MetadataAdded") return state === "JustUploaded" || state === "UserEdited";
  if (target !== "AIComputed") throw new Error(`Unhandled title generation state: ${target}`);
  // A computed title has to wait until the metadata had its turn: for a note still at
  // "JustUploaded" the answer is no.
  if (state !== "MetadataAdded") return false;
  // For a note created at 5000, a title last edited at 6000 still counts as the one it was created
  // with. One edited at 6001 counts as the user's.
  if (timeOfField(source, KEY) <= (source.createdAt ?? 0) + EDITED_AFTER_MS) return true;
  // Not awaited, since the answer is given synchronously. The new state makes later calls stop at
  // the check above.
  void setState(source, "UserEdited");
  return false;
}

const setState = async (zib: ZibObject, state: "MetadataAdded" | "UserEdited") => {
  await zib.update({ [TITLE_GENERATION_STATE]: state }, { dontAddToUndoRedo: true });
};

async function findPdfZib(url: string, owner: string): Promise<ZibObject | undefined> {
  const ids = await (await getTinyGraphAsync(owner)).getZibIdsTaggedWithPowerupAsync(POWERUP_CODE);
  const files = await getZibCollection(owner).findManyAsync(ids);
  // `create` writes this slot as rich text with the address as its one piece, and here it is
  // compared as a plain string.
  return files.find((file) => file.getPowerupProperty(POWERUP_CODE, POWERUP_SLOTS.URL) === url);
}

function create(url: string, owner: string, name: string): Promise<ZibObject> {
  return writeGuarantee("createPDFZib", async () => {
    // "Slides.PDF" gives the title "Slides", while the Name slot below keeps the full name.
    const fields = {
      // Another window may take in the same file at the same moment.
      ...(await idForOnly(owner, `pdf:${url}`)),
      [KEY]: [name.replace(/\.pdf$/i, "")],
      [ZibFieldKeys.APPLIED_POWERUPS]: { [POWERUP_CODE]: { v: true } },
      [TITLE_GENERATION_STATE]: "JustUploaded" as const,
    };
    const pdfZib = await createDocument(owner, { fields });
    await pdfZib.setPowerupProperty(POWERUP_CODE, POWERUP_SLOTS.URL, [url]);
    await pdfZib.setPowerupProperty(POWERUP_CODE, POWERUP_SLOTS.Name, [name]);
    return pdfZib;
  });
}
