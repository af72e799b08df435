/*
 * Turns notes of a package into lines, properties, tags, deck documents, tables and cards,
 * gathered in memory until `takeBatch` hands them over. For a new note, `addNote` plans which
 * field plays which part, makes sure that the deck and tags exist, and adds the line, its children
 * and then its cards. A note from an earlier import goes through `addKnownNote`, which adds cards
 * to what is there. Sources are what ties imports together: shared things are made through `once`,
 * which looks a source up before making anything. `addTables` belongs after the last note and
 * before the last batch.
 */
import { cardIdFor } from "#client/cards/card_set/ensure_cards.ts";
import { keyAfter, keyOfMoment, keysAfter } from "#client/model/order_keys.ts";
import { createRichTextWithSingleReferenceFromId } from "#client/model/rich_text/elements.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { makeNewZibDocument } from "#client/model/zib/new_zib.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { BACKWARD_CARD_TYPE, type CardType, FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import { type RichText, RichTextElementKind, RichTextMark } from "#client/records/rich_text.ts";
import type { SchedulerDocument } from "#client/records/scheduler_fields.ts";
import {
  FieldLocation,
  FieldType,
  GenerateCards,
  HideColumn,
  PortalType,
  SearchPortalOrder,
  SearchPortalQueryType,
  SearchPortalViewType,
  TableCellListHeight,
  ZibType,
} from "#client/records/stored_codes.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { PromiseMap } from "#client/runtime/waiting/promise_map.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import type { PlacesDuringImport } from "../writing/import_documents.ts";
import type { ImportBatch, ImportedCard } from "../writing/import_writer.ts";
import { coverDrawingOf, coveredPicture } from "./covered_pictures.ts";
import { schedulerFromAnkiDeckOptions } from "./deck_options.ts";
import { hasTypedField, type NotePlan, planNote, planPicture, readingsIn } from "./note_types.ts";
import type { AnkiCard, AnkiDeck, AnkiNote, AnkiNoteType, AnkiPackageSummary } from "./records.ts";
import { cardFromAnki } from "./schedule.ts";

const {
  APPLIED_POWERUPS,
  CREATED_AT,
  DISABLE_FORWARD_CARD,
  DISABLED_CLOZE_IDS,
  ENABLE_BACK_SR,
  FIELD_LOCATION,
  FIELD_TYPE,
  GENERATE_CARDS_FOR_COLUMN,
  HIDE_ALL_TEST_ONE,
  IS_NOT_SHOWN_IN_EDITOR,
  KEY,
  PARENT,
  PARENT_FRACTIONAL_INDEX,
  PORTAL_TYPE,
  POWERUP_SLOTS,
  SEARCH_PORTAL_ORDER,
  SPACED_REPETITION_SCHEDULER,
  SRC_ZIB_ID,
  TABLE_CELL_HEIGHT,
  TYPE,
  TYPE_PARENT_DICT,
  VALUE,
  VIEW_QUERY_TYPE,
  VIEW_TYPE,
} = ZibFieldKeys;
const { Document, ExtraCardDetail, MultiLineCard, SearchPortal, Slot } = BuiltInPowerupCode;

/** Begins the source of everything that came from a package. */
export const ANKI_SOURCE = "anki:";
/** Of the tags that stand for types of notes. Decks often have the same names. */
const TYPE_SOURCE = `${ANKI_SOURCE}type:`;

export interface PackageDocumentsOptions {
  knowledgeBaseId: string;
  summary: AnkiPackageSummary;
  /** The ids of what earlier imports have made, by source. */
  known: ReadonlyMap<string, string>;
  /** Each deck is scheduled as its options say, in place of the user's own way. */
  keepsDeckOptions: boolean;
  /**
   * Handed on unchanged to the conversion of each card.
   */
  isHistoryErased: boolean;
  places: PlacesDuringImport;
}

/**
 * Makes the documents of a package's notes, and what they need: a document for each deck, a tag for each type of notes with
 * its fields as properties, and the deck among them, so that a table can show the notes of one type in one deck.
 */
export class PackageDocuments {
  /** Where the first new notes are. */
  firstDeckDocumentId?: string;
  /** Cards that no line of ours can ask. */
  cardsLeftOut = 0;
  /**
   * Keyed by source without the "anki:" prefix. Unlike the batch arrays, it lives as long as the
   * import.
   */
  private readonly made = new PromiseMap<string, string>();
  /** Of structure and notes alike. */
  private readonly madeIds = new Set<string>();
  /**
   * The last order key under each parent. An entry that holds undefined means the parent was asked
   * about and has no children, which is why `placeBelow` tests with `has`.
   */
  private readonly lastKeys = new Map<string, string | undefined>();
  /**
   * Keyed by the content of the options as JSON.
   */
  private readonly schedulerIds = new Map<string, string>();
  private readonly noteTypes: ReadonlyMap<string, AnkiNoteType>;
  private readonly decks: ReadonlyMap<string, AnkiDeck>;
  /**
   * Tables wait here until all notes are placed, because order keys are given out in the order of
   * adding.
   */
  private readonly tables: { documentId: string; fields: Partial<ZibDocument> }[] = [];
  private notes: ZibDocument[] = [];
  private cards: ImportedCard[] = [];
  private schedulers: SchedulerDocument[] = [];
  /**
   * Known notes whose question has a typed field, each with the property of the field that is now
   * their value.
   */
  private backs: { zibId: string; slotId: string }[] = [];
  private now = Date.now();

  constructor(private readonly options: PackageDocumentsOptions) {
    this.noteTypes = new Map(options.summary.noteTypes.map((type) => [type.id, type]));
    this.decks = new Map(options.summary.decks.map((deck) => [deck.id, deck]));
  }

  /** What was added since the last call. */
  takeBatch(): ImportBatch {
    // The caller gets the arrays themselves. They are replaced below rather than emptied, so later
    // notes don't reach into a batch already handed over.
    const batch = { notes: this.notes, cards: this.cards, schedulers: this.schedulers, backs: this.backs };
    this.backs = [];
    this.notes = [];
    this.cards = [];
    this.schedulers = [];
    this.now = Date.now();
    return batch;
  }

  /** After the last note: in a deck's document the notes come first, and behind them a table for each of their types. */
  async addTables(): Promise<void> {
    // `splice(0)` takes the list away before the first wait, so a second call adds no table twice.
    for (const { documentId, fields } of this.tables.splice(0))
      this.add({ ...fields, ...(await this.placeBelow(documentId)) });
  }

  isKnown({ guid }: AnkiNote): boolean {
    return this.options.known.has(ANKI_SOURCE + guid);
  }

  /** Of a note that is here already only the cards count: there may be new ones, and an answer that an earlier version didn't find. */
  addKnownNote(note: AnkiNote, chosen: readonly AnkiCard[]): void {
    // Call this only when `isKnown` is true, otherwise there is no id to attach the cards to.
    const zibId = this.options.known.get(ANKI_SOURCE + note.guid)!;
    const type = this.noteTypes.get(note.noteTypeId);
    if (!type) return;
    // No prepared lines exist here, so a field counts as filled when its raw text is more than
    // white space.
    const plan = planOf(note, type, (field) => !!note.fieldValues[field]?.trim());
    const slotId = this.options.known.get(`${ANKI_SOURCE}field:${type.id}:${type.fieldNames[plan.value ?? -1]}`);
    if (slotId && hasTypedField(type)) this.backs.push({ zibId, slotId });
    // Finds the child that an earlier import made for a detail. If there is none, the card counts
    // as left out.
    const idOf = (field: number) => this.options.known.get(sourceOfDetail(note, type, field));
    for (const card of chosen) this.addCard(card, { plan, zibId, idOf, worksOffline: true });
  }

  /** `fields`: the lines of each, with its files in their places. */
  async addNote(note: AnkiNote, chosen: readonly AnkiCard[], fields: readonly RichText[][]): Promise<void> {
    // A picture with covers brings its own lines. Otherwise the given lines stay, though a drawing
    // may still say that the other covers are hidden.
    const { lines, hidesOthers } = coveredPicture(note.fieldValues, fields) ?? {
      lines: fields,
      hidesOthers: coverDrawingOf(note.fieldValues)?.hidesOthers ?? false,
    };
    const type = this.noteTypes.get(note.noteTypeId);
    if (!type) throw new Error(`The note ${note.id} has no type`);
    // Filled means at least one prepared line, so a field whose raw text yields no line takes no
    // part.
    const plan = planOf(note, type, (field) => (lines[field]?.length ?? 0) > 0);
    // The first chosen card decides the deck of the whole note, even if its other cards lie
    // elsewhere. `chosen` must not be empty.
    const deckId = await this.documentOfDeck(chosen[0]!.deckId);
    this.firstDeckDocumentId ??= deckId;
    const deckOption = await this.deckOption(type, deckId, chosen[0]!.deckId);
    const keyFields = [plan.key, ...plan.moreOfKey].filter((field) => field !== undefined);
    const readings = readingsIn(type);
    // Only key fields that really contain a reading are listed. For 私 with わたし above it, the key
    // becomes 私 alone, and the full line is kept below as a detail, so nothing is lost.
    const withHidden = keyFields.filter((field) => readings.get(field)?.isHidden && lines[field]!.some(hasReading));
    const key = joined(
      keyFields.flatMap((field) => (withHidden.includes(field) ? lines[field]!.map(withoutReadings) : lines[field]!)),
    );
    // One line becomes the value of the note, two or more become children of their own further
    // down, and none leaves the note without a value.
    const answer = plan.value === undefined ? [] : lines[plan.value]!;
    const isList = answer.length > 1;
    const zibId = generateId();
    // Types of the line's own cards that are switched on. Cards of details have no type in
    // `cardTypeOf` and drop out here; `asksDetail` deals with them.
    const active = new Set(chosen.flatMap((card) => (card.isSuspended ? [] : (plan.cardTypeOf(card.ord) ?? []))));
    const tags = [await this.tagOfType(type), ...(await Promise.all(note.tags.map((name) => this.tagNamed(name))))];
    // Only a note with an answer can have its forward card switched off. Cloze notes have no value
    // in their plan and use the list of clozes below.
    const isOffForward = answer.length > 0 && !active.has(FORWARD_CARD_TYPE);
    // With c1 and c2 in the text and only the card of c1 switched on, this gives ["c2"]. A cloze
    // that has no chosen card is switched off too.
    const clozesOff = RichTextStore.clozeIdentifiersInText(key).filter((id) => !active.has(id));
    // Anki's note ids are creation times in milliseconds. The smaller of the two is taken, so that
    // a note is never dated later than the import.
    this.add({
      _id: zibId,
      [KEY]: key,
      ...(answer.length === 1 && { [VALUE]: answer[0] }),
      [CREATED_AT]: Math.min(note.id, this.now),
      [SRC_ZIB_ID]: ANKI_SOURCE + note.guid,
      [TYPE_PARENT_DICT]: Object.fromEntries(tags.map((id) => [id, { t: true, ",u": this.now }])),
      ...(await this.placeBelow(deckId)),
      ...(active.has(BACKWARD_CARD_TYPE) && { [ENABLE_BACK_SR]: true }),
      ...(isOffForward && { [DISABLE_FORWARD_CARD]: true }),
      ...(clozesOff.length > 0 && { [DISABLED_CLOZE_IDS]: clozesOff }),
      ...(hidesOthers && { [HIDE_ALL_TEST_ONE]: true }),
    });
    // Filled by `asCard` while the children are built and read by `idOf` afterwards, so the cards
    // have to be added last.
    const detailIds = new Map<number, string>();
    const asksDetail = (field: number, cardType: CardType) =>
      chosen.some(({ isSuspended, ord }) => {
        const card = isSuspended ? undefined : plan.detailCardOf(ord);
        return card?.field === field && card.cardType === cardType;
      });
    /** Its column makes cards of all its values. */
    const asCard = (field: number): Partial<ZibDocument> => {
      // A field whose column makes no cards gets no entry in `detailIds`, and a card that asks for
      // it would be left out.
      if (!this.cardsOfColumn(type, field)) return {};
      const _id = generateId();
      detailIds.set(field, _id);
      // The column would make cards for this value in its own directions, so a direction that no
      // active card of this note asks is switched off here.
      return {
        _id,
        [SRC_ZIB_ID]: sourceOfDetail(note, type, field),
        ...(asksDetail(field, BACKWARD_CARD_TYPE) && { [ENABLE_BACK_SR]: true }),
        ...(!asksDetail(field, FORWARD_CARD_TYPE) && { [DISABLE_FORWARD_CARD]: true }),
      };
    };
    // The order here is the order below the note: lines of a list, full readings, details, other
    // fields, and the deck last. Fields that no card shows are kept, but without the mark that
    // shows them with the answer.
    const below = [
      ...(isList ? answer.map((text) => ({ [KEY]: text, ...this.powerups(MultiLineCard) })) : []),
      ...(await Promise.all(
        [...withHidden, ...plan.details, ...plan.others].map(async (field) => ({
          ...(await this.propertyValue(type, field, joined(lines[field]!))),
          ...asCard(field),
          ...(!plan.others.includes(field) && this.powerups(ExtraCardDetail)),
        })),
      )),
      // Only tables show it: the note stands in its deck.
      { ...deckOption, [IS_NOT_SHOWN_IN_EDITOR]: true },
    ];
    // The note is new and has no children, so the keys can start from nothing, one for each child.
    const orderKeys = keysAfter(undefined, below.length);
    below.forEach((fields, i) => {
      this.add({ ...fields, [PARENT]: zibId, [PARENT_FRACTIONAL_INDEX]: orderKeys[i] });
    });
    // A web address in the key or the answer makes this false. Details are not looked at.
    const worksOffline = !/"url":"https?:/.test(JSON.stringify([key, answer]));
    const idOf = (field: number) => detailIds.get(field);
    for (const card of chosen) this.addCard(card, { plan, zibId, idOf, worksOffline });
  }

  private addCard(card: AnkiCard, { idOf, plan, worksOffline, ...note }: NoteOfCard): void {
    const ofDetail = plan.detailCardOf(card.ord);
    // A template is either a card of the line or one of a detail, never both, so the order of the
    // two doesn't matter.
    const cardType = plan.cardTypeOf(card.ord) ?? ofDetail?.cardType;
    const zibId = ofDetail ? idOf(ofDetail.field) : note.zibId;
    // Left out either because the plan has no type for the template, or because the detail it asks
    // for has no line of its own.
    if (cardType === undefined || zibId === undefined) {
      this.cardsLeftOut++;
      return;
    }
    // One that is off and was never asked is made when somebody switches it on.
    if (card.isSuspended && card.dueTime === undefined) return;
    const { isHistoryErased } = this.options;
    const about = { zibId, cardType, now: this.now, isActive: !card.isSuspended, worksOffline, isHistoryErased };
    // The id is built from the line and the card type, such as "here.f", so another import of the
    // same note arrives at the same id.
    this.cards.push({ _id: cardIdFor(zibId, cardType), ...cardFromAnki(card, about) });
  }

  /**
   * Noting the id at once tells `placeBelow` and `find` that storage doesn't know this document
   * yet.
   */
  private add(fields: Partial<ZibDocument>): string {
    const _id = fields._id ?? generateId();
    this.madeIds.add(_id);
    this.notes.push({ ...makeNewZibDocument(this.options.knowledgeBaseId), ...fields, _id });
    return _id;
  }

  private powerups(...codes: string[]): Partial<ZibDocument> {
    return { [APPLIED_POWERUPS]: Object.fromEntries(codes.map((code) => [code, { v: true, ",u": this.now }])) };
  }

  /** Behind what stands there already. */
  private async placeBelow(parentId: string): Promise<Partial<ZibDocument>> {
    // Storage is asked only about parents that this import neither made nor asked about before.
    if (!this.lastKeys.has(parentId) && !this.madeIds.has(parentId)) {
      const last = await this.options.places.lastChildKeyOf(this.options.knowledgeBaseId, parentId);
      // Another note may have asked meanwhile.
      if (!this.lastKeys.has(parentId)) this.lastKeys.set(parentId, last);
    }
    // Nothing waits between reading the last key and storing the new one, so notes added at the
    // same time can't get the same place.
    const orderKey = keyAfter(this.lastKeys.get(parentId));
    this.lastKeys.set(parentId, orderKey);
    return { [PARENT]: parentId, [PARENT_FRACTIONAL_INDEX]: orderKey };
  }

  /** Made at most once, however many notes ask for it at the same time. */
  private once(source: string, make: () => Promise<string>): Promise<string> {
    // What an earlier import made wins. This works only for things stored with exactly this
    // source, prefix included.
    const known = this.options.known.get(ANKI_SOURCE + source);
    if (known) return Promise.resolve(known);
    return this.made.getOrAsk(source, make);
  }

  /** The decks around it are documents too. */
  private documentOfDeck(deckId: string): Promise<string> {
    const deck = this.decks.get(deckId);
    // A part without a name would be looked for among empty lines.
    const path = (deck?.name ?? "").split("::").filter((part) => part.trim() !== "");
    // "Geo::Capitals" gives Geo with Capitals in it. A deck that is missing or has only blank
    // parts goes to "Anki".
    return this.documentAt(path.length > 0 ? path : ["Anki"], deck);
  }

  private documentAt(path: readonly string[], deck?: AnkiDeck): Promise<string> {
    // These documents are stored without a source, so a later import meets them again by name and
    // parent through `find`.
    return this.once(`document:${path.join("::")}`, async () => {
      // The parent is settled first, up to the top, where the empty string stands for no parent.
      const parentId =
        path.length > 1 ? await this.documentAt(path.slice(0, -1), this.deckNamed(path.slice(0, -1))) : "";
      const name = path.at(-1)!;
      const scheduler = this.schedulerOf(deck);
      const tagId = deck && (await this.tagNamed("Anki Deck"));
      const document = { schedulerId: scheduler, tagId, otherSources: TYPE_SOURCE };
      const existing = await this.find(name, parentId, document);
      if (existing) return existing;
      const status = { v: ["Draft"], s: "Draft" };
      // At the top, the number of documents made so far is added to the time, so that decks from
      // one batch get different moments and keep their order.
      return this.add({
        [KEY]: [name],
        ...(parentId
          ? await this.placeBelow(parentId)
          : { [PARENT_FRACTIONAL_INDEX]: keyOfMoment(this.now + this.madeIds.size) }),
        ...this.powerups(Document),
        ...(tagId && { [TYPE_PARENT_DICT]: { [tagId]: { t: true, ",u": this.now } } }),
        [POWERUP_SLOTS]: { [`${Document}_${PowerupSlotCodes.Document.Status}`]: { v: status, ",u": this.now } },
        ...(scheduler && { [SPACED_REPETITION_SCHEDULER]: scheduler }),
      });
    });
  }

  /**
   * Finds nothing when the package has no deck of that name. The document is still made, but
   * without a tag or a scheduler.
   */
  private deckNamed(path: readonly string[]): AnkiDeck | undefined {
    return this.options.summary.decks.find(({ name }) => name === path.join("::"));
  }

  /** Decks with the same options share one. */
  private schedulerOf(deck: AnkiDeck | undefined): string | undefined {
    if (!this.options.keepsDeckOptions || !deck?.options) return undefined;
    const config = schedulerFromAnkiDeckOptions(deck.options, this.options.summary.usesFsrs);
    // Equal options give equal text, so only the first deck with them adds a scheduler, and the
    // rest reuse its id.
    const content = JSON.stringify(config);
    let id = this.schedulerIds.get(content);
    if (!id) {
      id = generateId();
      this.schedulerIds.set(content, id);
      this.schedulers.push({ ...config, _id: id, createdAt: this.now });
    }
    return id;
  }

  private tagOfType({ id, name }: AnkiNoteType): Promise<string> {
    // `once` looks for "anki:" and "type:" with the id, and the same text is stored here. If the
    // two came to differ, the next import would make a second tag.
    return this.once(`type:${id}`, async () => this.add({ [KEY]: [name], [SRC_ZIB_ID]: TYPE_SOURCE + id }));
  }

  /** "city::old" is a tag within another one. */
  private tagNamed(name: string, parentId?: string): Promise<string> {
    return this.once(`tag:${name}`, async () => {
      // For "city::old" the tag "city" is made or found first, then "old" below it. A name of
      // nothing but colons leaves no parts and is used whole.
      const path = name.split("::").filter((part) => part !== "");
      const parent = path.length > 1 ? await this.tagNamed(path.slice(0, -1).join("::")) : parentId;
      const own = path.at(-1) ?? name;
      const existing = await this.find(own, parent);
      return existing ?? this.add({ [KEY]: [own], ...(parent && (await this.placeBelow(parent))) });
    });
  }

  private async find(
    name: string,
    parentId?: string,
    document?: Parameters<PlacesDuringImport["findNotePlace"]>[3],
  ): Promise<string | undefined> {
    // What was made just now is not there yet.
    if (parentId && this.madeIds.has(parentId)) return undefined;
    const { places, knowledgeBaseId } = this.options;
    const place = await places.findNotePlace(knowledgeBaseId, name, parentId || undefined, document);
    // The answer already tells the last child, which spares `placeBelow` a second question.
    if (place) this.lastKeys.set(place.id, place.lastChildKey);
    return place?.id;
  }

  /**
   * `fields` count only the first time a source is asked for; afterwards the existing property is
   * returned as it is. The tag is awaited first, since the property stands below it.
   */
  private async property(type: AnkiNoteType, source: string, fields: Partial<ZibDocument>): Promise<string> {
    const tagId = await this.tagOfType(type);
    return this.once(source, async () =>
      this.add({
        ...fields,
        [SRC_ZIB_ID]: ANKI_SOURCE + source,
        ...this.powerups(Slot),
        ...(await this.placeBelow(tagId)),
      }),
    );
  }

  /** Which ones the values of a field make, where all fields are filled. */
  private cardsOfColumn(type: AnkiNoteType, field: number): GenerateCards | undefined {
    // Judged by the type alone, as if each field were filled, so that all notes of a type agree
    // about the column, whatever they leave empty.
    const plan = planNote(type, () => true);
    const asked = type.templateData.flatMap((_, ord) => {
      const card = plan.detailCardOf(ord);
      return card?.field === field ? card.cardType : [];
    });
    // `detailCardOf` drops repeated cards, so two entries for one field are one of each direction.
    if (asked.length > 1) return GenerateCards.BOTH;
    return asked[0] && (asked[0] === FORWARD_CARD_TYPE ? GenerateCards.FORWARD : GenerateCards.BACKWARD);
  }

  private async propertyValue(type: AnkiNoteType, field: number, value: RichText): Promise<Partial<ZibDocument>> {
    const name = type.fieldNames[field]!;
    const cards = this.cardsOfColumn(type, field);
    const slotId = await this.property(type, `field:${type.id}:${name}`, {
      [KEY]: [name],
      ...(cards && { [GENERATE_CARDS_FOR_COLUMN]: cards }),
    });
    // The key refers to the property and the value holds the field's content.
    return { [KEY]: createRichTextWithSingleReferenceFromId(slotId), [VALUE]: value };
  }

  /** The deck as the value of a property. The first note of a type in a deck also brings the table of those. */
  private async deckOption(type: AnkiNoteType, documentId: string, deckId: string): Promise<Partial<ZibDocument>> {
    const slotId = await this.property(type, `decks:${type.id}`, {
      [KEY]: ["Deck"],
      [FIELD_TYPE]: FieldType.MULTI_SELECT,
      [FIELD_LOCATION]: FieldLocation.ONLY_IN_TABLE,
    });
    // Named by the document and not by the deck, so decks that lead to the same document share one
    // option and one table.
    const source = `deck:${type.id}:${documentId}`;
    // Runs only for the first note of a type in a document. The option is stored with its source,
    // so a later import finds it and adds no second table.
    const optionId = await this.once(source, async () => {
      const option = this.add({
        [KEY]: [this.decks.get(deckId)?.name.split("::").at(-1) ?? "Anki"],
        [SRC_ZIB_ID]: ANKI_SOURCE + source,
        ...(await this.placeBelow(slotId)),
      });
      const fields = this.tableFields(type, await this.tagOfType(type), slotId, option);
      this.tables.push({ documentId, fields });
      return option;
    });
    return {
      [KEY]: createRichTextWithSingleReferenceFromId(slotId),
      [VALUE]: createRichTextWithSingleReferenceFromId(optionId),
    };
  }

  /**
   * The table asks for everything with the tag of the type and keeps the rows whose deck property
   * holds this option. The deck column is hidden, as it would say the same in each row.
   */
  private tableFields(type: AnkiNoteType, tagId: string, slotId: string, optionId: string): Partial<ZibDocument> {
    const to = createRichTextWithSingleReferenceFromId;
    const { DontIncludeNestedDescendants, Filter, HiddenColumns, Query } = PowerupSlotCodes.SearchPortal;
    // The third part is the plain text of a slot and is empty unless given.
    const slots: [string, RichText, string?][] = [
      [Query, ["query: #", ...to(tagId)]],
      [Filter, ["query: ", ...to(slotId), " slot multi_select_new contains [", ...to(optionId), "]"]],
      [HiddenColumns, [{ i: RichTextElementKind.ZIB, _id: slotId, _hct: HideColumn.HIDE }]],
      [DontIncludeNestedDescendants, ["true"], "true"],
    ];
    return {
      [KEY]: [type.name],
      [TYPE]: ZibType.PORTAL,
      [PORTAL_TYPE]: PortalType.SEARCH_PORTAL,
      [VIEW_TYPE]: SearchPortalViewType.TABLE,
      [VIEW_QUERY_TYPE]: SearchPortalQueryType.SINGLE_TAG,
      [SEARCH_PORTAL_ORDER]: SearchPortalOrder.FLAT_LIST,
      [TABLE_CELL_HEIGHT]: TableCellListHeight.COMPACT,
      ...this.powerups(SearchPortal),
      [POWERUP_SLOTS]: Object.fromEntries(
        slots.map(([slot, v, s = ""]) => [`${SearchPortal}_${slot}`, { v: { v, s }, ",u": this.now }]),
      ),
    };
  }
}

/**
 * What `addCard` needs to know of a note, whether it was just made or comes from an earlier
 * import.
 */
interface NoteOfCard {
  plan: NotePlan;
  zibId: string;
  /** Of the line that holds a detail. */
  idOf(field: number): string | undefined;
  worksOffline: boolean;
}

/**
 * For example "anki:g:Notes". `addNote` stores it and `addKnownNote` looks it up, so changing its
 * form would cut off details already imported.
 */
const sourceOfDetail = ({ guid }: AnkiNote, { fieldNames }: AnkiNoteType, field: number) =>
  `${ANKI_SOURCE}${guid}:${fieldNames[field]}`;

function planOf({ fieldValues }: AnkiNote, type: AnkiNoteType, isFilled: (field: number) => boolean): NotePlan {
  // Sounds and words are looked for in the raw text, whichever way the caller decides what is
  // filled.
  const hasSound = (field: number) => /\[sound:/i.test(fieldValues[field] ?? "");
  const plan = planNote(type, isFilled, (field) => hasWords(fieldValues[field]), hasSound);
  const drawing = coverDrawingOf(fieldValues);
  // The first plan is needed even for a drawing, since its fields are regrouped around the
  // picture.
  return drawing ? planPicture(plan, fieldValues, drawing) : plan;
}

/**
 * The superscript mark alone decides. Plain strings are never readings.
 */
const isReading = (item: RichText[number]) => typeof item === "object" && RichTextMark.SUPERSCRIPT in item;
const hasReading = (line: RichText) => line.some(isReading);
const withoutReadings = (line: RichText) => line.filter((item) => !isReading(item));

/**
 * Tags, sounds and entities go first, so that letters in a file name or in "&nbsp;" don't count.
 * "42" has no words, "4 km" has.
 */
const hasWords = (html = "") => /\p{L}/u.test(html.replace(/<[^>]*>|\[sound:[^\]]*\]|&#?\w+;/g, ""));

/** Several lines in one text, as they are typed into one line. */
function joined(lines: readonly RichText[]): RichText {
  // ["a"] and ["b"] become ["a", "\n", "b"]. No lines give an empty text.
  return lines.flatMap((line, i) => (i === 0 ? line : ["\n", ...line]));
}
