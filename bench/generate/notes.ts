/*
 * Makes up a knowledge base from a stream of random numbers and yields it note by note, a parent
 * before what stands under it. `zib` builds a note, counts it and dates it by that count; later
 * steps add cards, powerups, tags and references. Tags come first and folders before the long
 * documents, because lines pick from the tags and finished documents gathered so far. The
 * generators are lazy: the `lines` of a long document are complete only once the consumer has
 * drained them.
 */
import { keysBetween } from "#client/model/order_keys.ts";
import { powerupSlotStoreKey } from "#client/model/powerups/registry.ts";
import { RECORD_VERSION } from "#client/model/zib/new_zib.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import {
  BACKWARD_CARD_TYPE,
  type CardDocument,
  type CardType,
  FORWARD_CARD_TYPE,
} from "#client/records/card_fields.ts";
import { DERIVED_FIELD_VERSION, SyncFieldKeys } from "#client/records/document_fields.ts";
import type { RichTextItem } from "#client/records/rich_text.ts";
import { PortalType, ZibType } from "#client/records/stored_codes.ts";
import type { ZibDocument } from "#client/records/zib_fields.ts";
import { practisedCard } from "./cards.ts";
import type { Random } from "./random.ts";
import { phrase, title } from "./vocabulary.ts";

const MOST_LINES = 10_000;
const YEARS_OF_WRITING_MS = 5 * 365 * 86_400_000;
const DOCUMENTS_IN_A_FOLDER = 40;
const NOTES_FOR_A_TAG = 2000;
const { Document, Header, List, Todo } = BuiltInPowerupCode;

export interface WrittenNote {
  zib: ZibDocument;
  cards: CardDocument[];
}

/**
 * The id, name and depth are set beforehand; `longDocument` appends to `lines` while it yields.
 */
export interface LongDocument {
  id: string;
  name: string;
  levels: number;
  /** As plain text, indented by tabs. */
  lines: string[];
}

/**
 * The key press measurement finds the backlinks heading by this number, so exactly this many
 * references to that document must be written.
 */
export const BACKLINKS = 150;

/** A numbered list of 500 lines, 2,000 lines that many others refer to, and 45,000 lines. */
export type HardDocuments = Record<"numbered" | "referredTo" | "huge", LongDocument>;

/**
 * The notes of somebody who has written for five years: folders of documents of all lengths, with tags, references, portals,
 * to-dos and about as many cards as notes.
 */
export class Notebook {
  /** A quarter of all notes each, up to 10,000 lines: one below the other, and in ten levels with portals. */
  readonly longDocuments: LongDocument[];
  /**
   * Looked up by a note's place among its siblings, so a place has to stay below `MOST_LINES`.
   */
  private readonly orderKeys = keysBetween(null, null, MOST_LINES);
  private readonly tags: string[] = [];
  private readonly documents: string[] = [];
  private readonly longLines: number;
  private topLevelCount = 0;
  private written = 0;

  constructor(
    private readonly random: Random,
    private readonly owner: string,
    private readonly count: number,
    private readonly now: number,
  ) {
    // 3,000 notes give 750 lines each; from 40,000 notes on, the cap of 10,000 holds.
    this.longLines = Math.min(MOST_LINES, count >> 2);
    this.longDocuments = [
      { id: random.id(), name: "Long list", levels: 1, lines: [] },
      { id: random.id(), name: "Long outline", levels: 10, lines: [] },
    ];
  }

  *write(): Generator<WrittenNote> {
    // The `<=` gives at least one tag even for a tiny count, and `line` needs one to pick from.
    // 5,000 notes get three.
    for (let i = 0; i <= this.count / NOTES_FOR_A_TAG; i++) {
      const tag = this.topLevel([title(this.random)]);
      this.tags.push(tag._id);
      yield { zib: tag, cards: [] };
    }
    // Ends because a folder writes at least its own note, so `left` falls each time.
    while (this.left > 0) yield* this.folder();
    for (const document of this.longDocuments) yield* this.longDocument(document, this.longLines);
  }

  /** What other outliners find hardest, for a knowledge base that has its notes already. */
  *writeHardDocuments({ numbered, referredTo, huge }: HardDocuments): Generator<WrittenNote> {
    // In a notebook that has not run `write`, this is the only tag that lines can pick.
    const tag = this.topLevel([title(this.random)]);
    this.tags.push(tag._id);
    yield { zib: tag, cards: [] };
    for (const note of this.longDocument(numbered, 500)) {
      // Only the document itself has no parent, and it keeps its Document powerup. On a line, List
      // replaces a header or to-do look.
      if (note.zib.parent) givePowerup(note.zib, List, {});
      yield note;
    }
    yield* this.longDocument(referredTo, 2000);
    for (let i = 0; i < BACKLINKS; i++) {
      const other = this.topLevel([title(this.random)]);
      const line = this.zib([`${phrase(this.random)} `, { i: "q", _id: referredTo.id }], other._id, 0);
      yield* [other, line].map((zib) => ({ zib, cards: [] }));
    }
    yield* this.longDocument(huge, 45_000);
  }

  /** How many notes there is room for before the long documents. */
  private get left(): number {
    // Sets aside both long documents with their title notes. Of 10,000 notes, 2 × 2,501 are
    // reserved, so 4,992 remain after six tags.
    return Math.max(0, this.count - 2 * (this.longLines + 1) - this.written);
  }

  private *folder(): Generator<WrittenNote> {
    const { random } = this;
    const folder = this.topLevel([title(random)]);
    givePowerup(folder, Document, { [PowerupSlotCodes.Document.IsFolder]: "true" });
    yield { zib: folder, cards: [] };
    for (let place = 0; place < DOCUMENTS_IN_A_FOLDER && this.left > 0; place++) {
      const document = this.zib([title(random)], folder._id, place);
      givePowerup(document, Document, {
        [PowerupSlotCodes.Document.Status]: random.chance(0.2) ? "Finished" : "Draft",
      });
      yield { zib: document, cards: [] };
      // At least one line is wanted unless the room is used up. One standard deviation above the
      // median is 12 × e^1.3 ≈ 44.03, so 45 lines.
      const wanted = Math.min(Math.ceil(random.logNormal(12, 1.3)), 4000, this.left);
      yield* this.lines(document._id, wanted, 8);
      // Added only after its lines, so that references and portals point to documents already
      // written, not to the one they stand in.
      this.documents.push(document._id);
    }
  }

  private *longDocument({ id, name, levels, lines }: LongDocument, count: number): Generator<WrittenNote> {
    // The preset id replaces the generated one, as callers open and refer to the document by it.
    const document = { ...this.topLevel([name]), _id: id };
    givePowerup(document, Document, { [PowerupSlotCodes.Document.Status]: "Pinned" });
    yield { zib: document, cards: [] };
    for (const note of this.lines(id, count, levels)) {
      // A portal has neither key nor value and leaves a line of tabs alone, so the text keeps one
      // line for each note.
      lines.push("\t".repeat(note.level - 1) + plainText(note.zib));
      yield note;
    }
  }

  private *lines(documentId: string, count: number, levels: number): Generator<WrittenNote & { level: number }> {
    const { random } = this;
    /** The line before, after everything that it stands under. */
    const open = [{ id: documentId, children: 0 }];
    for (let i = 0; i < count; i++) {
      // Below the line before, beside it, or back out.
      const step = random.next();
      // The level is also the number of entries of `open` that stay. With document, A and B open,
      // a step of 0.5 gives level 2: B is dropped and the new line stands under A. The lower bound
      // keeps the first line under the document, and `levels` of 1 makes a flat list.
      const level = Math.max(1, Math.min(levels, open.length - (step < 0.3 ? 0 : step < 0.8 ? 1 : 2)));
      open.length = level;
      const parent = open[level - 1]!;
      const note = this.line(parent.id, parent.children++, levels > 1);
      // Nothing is put under a portal: it isn't opened, so a step that would go below it lands
      // beside it.
      if (note.zib.type !== ZibType.PORTAL) open.push({ id: note.zib._id, children: 0 });
      yield { ...note, level };
    }
  }

  private line(parentId: string, place: number, canBePortal: boolean): WrittenNote {
    const { random } = this;
    if (canBePortal && this.documents.length > 0 && random.chance(0.01))
      return { zib: this.portal(parentId, place), cards: [] };
    const zib = this.zib([phrase(random)], parentId, place);
    // 45% of these lines get a back, and a fifth of the rest, 11%, get clozes. At 1.65 and 2 cards
    // on average, that is about 0.96 cards a line. Only lines without cards go on to `giveLook`.
    const cardTypes = random.chance(0.45) ? this.giveBack(zib) : random.chance(0.2) ? this.giveClozes(zib) : [];
    if (cardTypes.length === 0) this.giveLook(zib);
    if (random.chance(0.04)) {
      zib.type_parents = { [random.popular(this.tags)]: { t: true, ",u": zib.createdAt! } };
    }
    return { zib, cards: cardTypes.map((type) => practisedCard(random, zib, type, this.now)) };
  }

  private giveBack(zib: ZibDocument): CardType[] {
    const isConcept = this.random.chance(0.65);
    zib.type = isConcept ? ZibType.CONCEPT : ZibType.DEFAULT_TYPE;
    zib.value = [phrase(this.random, 6)];
    zib.enableBackSR = isConcept;
    return isConcept ? [FORWARD_CARD_TYPE, BACKWARD_CARD_TYPE] : [FORWARD_CARD_TYPE];
  }

  /**
   * Replaces the phrase in the key. A cloze's id serves both as `cId` in the text and as the type
   * of its card, so the two must stay the same.
   */
  private giveClozes(zib: ZibDocument): CardType[] {
    const { random } = this;
    const clozes = Array.from({ length: random.between(1, 3) }, () => random.id());
    zib.key = clozes.flatMap((cId): RichTextItem[] => [
      `${phrase(random, 4)} `,
      { i: "m", text: phrase(random, 1.5), cId },
    ]);
    return clozes;
  }

  private giveLook(zib: ZibDocument): void {
    const { random } = this;
    // Header and to-do exclude each other, since `givePowerup` keeps only the last one. A
    // reference and bold text can come on top of either.
    if (random.chance(0.05)) givePowerup(zib, Header, { [PowerupSlotCodes.Header.Size]: `H${random.between(1, 3)}` });
    else if (random.chance(0.06)) {
      givePowerup(zib, Todo, { [PowerupSlotCodes.Todo.Status]: random.chance(0.7) ? "Finished" : "Unfinished" });
    }
    if (random.chance(0.15) && this.documents.length > 0) {
      zib.key = [...zib.key!, " ", { i: "q", _id: random.popular(this.documents) }];
    }
    if (random.chance(0.08)) zib.key = [{ i: "m", text: phrase(random, 2), b: true }, " ", ...zib.key!];
  }

  private portal(parentId: string, place: number): ZibDocument {
    const { random } = this;
    // Popular documents may be drawn twice; the set drops repeats, so three draws can leave fewer
    // items.
    const items = new Set(Array.from({ length: random.between(1, 3) }, () => random.popular(this.documents)));
    return {
      ...this.zib([], parentId, place),
      type: ZibType.PORTAL,
      portalType: PortalType.PORTAL,
      portal_included: Object.fromEntries([...items].map((id, i) => [id, { d: this.orderKeys[i]! }])),
    };
  }

  private topLevel(key: RichTextItem[]): ZibDocument {
    // One counter for tags, folders and other top-level notes, so that no two share an order key.
    return this.zib(key, null, this.topLevelCount++);
  }

  private zib(key: RichTextItem[], parent: string | null, place: number): ZibDocument {
    this.written++;
    // Grows with each note, so later notes have later times. With a count of 10,000, note 5,005
    // has a share of 0.5 and lies two and a half years before `now`. The count must cover what is
    // written: past `count` + 10, times would lie after `now`.
    const share = this.written / (this.count + 10);
    const time = Math.floor(this.now - YEARS_OF_WRITING_MS * (1 - share));
    return {
      _id: this.random.id(),
      owner: this.owner,
      v: RECORD_VERSION,
      key,
      type: ZibType.DEFAULT_TYPE,
      parent,
      createdAt: time,
      f: this.orderKeys[place]!,
      [SyncFieldKeys.Z_DERIVED_FIELD_VERSIONS]: DERIVED_FIELD_VERSION,
      [SyncFieldKeys.M_CREATION_OR_LAST_UNDELETE_TIME]: time,
      [SyncFieldKeys.U_LAST_UPDATE_TIME]: time,
      [SyncFieldKeys.Y_LAST_LOCAL_TIME]: time,
      [SyncFieldKeys.O_LAST_LOCAL_TIME_NOT_FIRST_SYNC]: time,
      "key,u": time,
    };
  }
}

/**
 * Replaces whatever powerups and slots the note had. The note needs its `createdAt`, which dates
 * both.
 */
function givePowerup(zib: ZibDocument, code: string, slots: Record<string, string>): void {
  const time = zib.createdAt!;
  zib.applied_powerups = { [code]: { v: true, ",u": time } };
  zib.powerup_slots = Object.fromEntries(
    Object.entries(slots).map(([slot, text]) => [
      powerupSlotStoreKey(code, slot),
      { v: { v: [text], s: text }, ",u": time },
    ]),
  );
}

function plainText({ key, value }: ZibDocument): string {
  const texts = [...(key ?? []), ...(value ?? [])].map((item) => {
    if (typeof item === "string") return item;
    return "text" in item ? item.text : "a reference";
  });
  return texts.join(" ");
}
