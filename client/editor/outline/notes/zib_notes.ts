/*
 * Answers what outlines ask about the notes of one knowledge base and carries out their edits.
 * What is drawn is read synchronously from memory, so the load methods have to run before lines
 * are asked for. A line that was just begun lives as a draft until create stores it: text, look
 * and exists go to the drafts first, and writeText waits for the creation. Edits go to the Zib
 * objects, and their changes come back through onChange, which tells each outline which part of a
 * line to draw anew. Outlines of the same knowledge base share one instance and with it the
 * drafts.
 */
import { cardUpkeep } from "#client/model/card_settings/needs.ts";
import { isPage, isSearchPortal, keepAsPage, showsSearchResults } from "#client/model/documents/where_shown.ts";
import { isUnmergeableByTags } from "#client/model/merging/known_duplicates.ts";
import { leadReferences } from "#client/model/merging/moved_references.ts";
import { askToUnshare } from "#client/model/moves/ask_to_unshare.ts";
import { keepCopiedDrawings, withStrokes } from "#client/model/payloads/copied_drawings.ts";
import { imageSlotOfImagePowerup } from "#client/model/payloads/pictures.ts";
import { isInQueueView } from "#client/model/portals/embedded_queue.ts";
import { placeAmongItems } from "#client/model/portals/portal_writing.ts";
import { indexOfNewValue, isListedBelow, isUnseenValue } from "#client/model/properties/property_places.ts";
import { namedByKey } from "#client/model/properties/property_reading.ts";
import { isNoteProperty, isSelectProperty } from "#client/model/properties/property_writing.ts";
import { isNamedAnywhere } from "#client/model/removal/leaving_zibs.ts";
import { removeZibs } from "#client/model/removal/removal.ts";
import {
  createRichTextWithSingleReferenceFromId,
  isRichTextZibReferenceItem,
} from "#client/model/rich_text/elements.ts";
import { deepGetZibIdsFromRichText, loadReferencedZibs } from "#client/model/rich_text/plain_text.ts";
import type { TableRowText } from "#client/model/tables/new_tables.ts";
import {
  getTableData,
  loadTableTexts,
  nameOfTable,
  rowsOfTable,
  textsOfTable,
} from "#client/model/tables/table_data.ts";
import { bringBackZib } from "#client/model/trash/bring_back.ts";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import { createChildZib, WITH_NEW_ID } from "#client/model/zib/new_zib.ts";
import { getZibCollection, hasZibCollection } from "#client/model/zib/zib_collection.ts";
import type { PortalView, ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { PortalType, SearchPortalOrder, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { inSlices } from "#client/runtime/waiting/time_slices.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { isRunningWindowReceivers } from "#client/storage/locks/window_receivers.ts";
import {
  handOverWhatIsDone,
  waitUntilFinishedAllWriteGuarantees,
  writeGuarantee,
} from "#client/storage/locks/write_guarantee.ts";
import { focusedEditor } from "#client/ui/needs.ts";
import { provide } from "#libs/shared/service.ts";
import { settingsOf } from "../../clipboard/copied_settings.ts";
import type { LineKind, LineSettings } from "../../clipboard/line_kind.ts";
import {
  hasLinkedDrawings,
  hasUnsettledParts,
  namesIn,
  unreadImagesIn,
  webImagesIn,
} from "../../clipboard/unsettled_text.ts";
import { type LineText, lineTexts, notices } from "../../line/needs.ts";
import { passages } from "../../references/needs.ts";
import { BACKLINK_FIELDS, countBacklinks } from "../badges/line_backlinks.ts";
import { takeFocusOfTyping } from "../editing/undo_focus.ts";
import { notesOfRecording } from "../needs.ts";
import { EditorNodeType } from "../tree/editor_tree_node.ts";
import { LineFilter, lineFilters } from "../tree/filtered_lines.ts";
import {
  hasEverAddedOption,
  recordEditedDocument,
  recordIndent,
  recordIndentIntoPortal,
  recordOutdentOfAnswer,
  recordWrite,
} from "./edit_records.ts";
import { FinishedTodos } from "./finished_todos.ts";
import type {
  BacklinkCounts,
  DraftOptions,
  KeptPlace,
  LineFormat,
  LineLook,
  NoteChange,
  NotesPort,
  Place,
  ShownIn,
} from "./notes_port.ts";
import { questionBeforeRemoval } from "./removal_question.ts";
import { isWrittenBesideTable, loadTagPage, tableOnPageOf } from "./tag_page.ts";
import { whenEditsAreWritten } from "./write_queue.ts";
import { ZibCreation } from "./zib_creation.ts";
import { changesOfPath, formatOfZib, lookOfKind, lookOfZib } from "./zib_look.ts";

/**
 * A line that has an id and a text but no Zib yet. It stands in the drafts under that id, and
 * outlines read it from there until its creation has stored the Zib.
 */
interface Draft extends DraftOptions {
  text: LineText;
  /** Where it was to be created, since somebody has tried. */
  place?: Place;
  /** Resolves when it is stored. */
  created: Promise<void>;
  /**
   * Ties created to the running creation. Whoever awaits created goes on once the Zib is stored,
   * and gets the error if storing it fails.
   */
  settle(result: Promise<void>): void;
  /** It is the value of another note for a property. */
  property?: { zibId: string; slotId: string };
}

const { Callout, Code, Columns, Header, Highlight, List, MultiLineCard, Quote, SingleColumn, Todo } =
  BuiltInPowerupCode;
/**
 * What merge takes off the line that goes away, before its content joins the line that stays.
 */
const formatPowerups = [Callout, Code, Header, Highlight, List, Quote, Todo];
const {
  ALIASES,
  CREATED_AT,
  DRAWING,
  GENERATE_CARDS_FOR_COLUMN,
  IS_NOT_SHOWN_IN_EDITOR,
  KEY,
  PARENT,
  PORTAL_EXPANDED_ZIB,
  PORTAL_TYPE,
  SEARCH_PORTAL_ORDER,
  SIMPLE_TABLE,
  TABLE_WIDTH,
  TYPE,
  VALUE,
} = ZibFieldKeys;

/**
 * The Record asks for each LineFormat, so a new format doesn't compile until it has a remover
 * here.
 */
const removerByFormat: Readonly<Record<LineFormat, (zib: ZibObject) => Promise<void>>> = {
  todo: (zib) => zib.setTodoStatus(undefined),
  isListItem: (zib) => zib.setIsListItem(false),
  headingLevel: (zib) => zib.setFontSize(undefined),
  isQuote: (zib) => zib.setIsQuote(false),
  isCallout: (zib) => zib.setIsCallout(false),
  isCode: (zib) => zib.setIsCode(false),
};

/**
 * An entry is made at the first request and stays, so drafts and marks of removed lines outlive
 * the outline that was closed.
 */
const notesByKnowledgeBase = new Map<string, ZibNotes>();

/** The same for every outline: a line that was just made in one of them is there for all. */
export function getZibNotes(id: string): ZibNotes {
  let notes = notesByKnowledgeBase.get(id);
  if (!notes) notesByKnowledgeBase.set(id, (notes = new ZibNotes(id)));
  return notes;
}

/** A note of the knowledge base that the outline shows. From memory. */
export function findZib(
  { notes }: { notes: Pick<NotesPort, "knowledgeBaseId"> },
  zibId: string | undefined,
): ZibObject | undefined {
  // Not reactive: outlines hear of changes through onChange and need no dependency from each read.
  return getZibCollection(notes.knowledgeBaseId).findOne(zibId, { reactive: false });
}

/**
 * Handed down unchanged from a load to the loads of the portals inside it, so that one descent has
 * one set and one list.
 */
interface Reading {
  /**
   * Portals that have been begun. Without it, two portals that show each other would be read
   * without end.
   */
  seen: Set<string>;
  /** Takes the live lists, which may have thousands of rows. Without it they are read with the others. */
  left?: ZibObject[];
}

/** Fills the slot through which lines read and write their texts. */
export function provideLineTexts(): void {
  // Lines are named here by their id alone, so the knowledge bases that are known are asked one
  // after the other, and then the current one. Undefined when none of them has the line.
  const notesOf = (zibId: string) => {
    const hasIt = (notes: ZibNotes) => notes.exists(zibId);
    // The open collection is asked for first, because exists reads from it.
    const isOpenAndHasIt = (notes: ZibNotes) => hasZibCollection(notes.knowledgeBaseId) && hasIt(notes);
    // Code rewrites lines also before the window has shown its first outline.
    return (
      [...notesByKnowledgeBase.values()].find(isOpenAndHasIt) ?? [getZibNotes(currentKnowledgeBaseId())].find(hasIt)
    );
  };
  // A line that another window has removed is in no collection, so notesOf misses it. Its
  // knowledge base still has the mark, and writeText can bring the line back there.
  const notesWithout = (zibId: string) => [...notesByKnowledgeBase.values()].find((notes) => notes.wasTakenAway(zibId));
  provide(lineTexts, {
    read: (zibId) => notesOf(zibId)?.text(zibId),
    // When neither lookup knows the line, nothing is written and the promise still resolves.
    write: async (zibId, text, writtenOn) => (notesOf(zibId) ?? notesWithout(zibId))?.writeText(zibId, text, writtenOn),
    complete: async (zibId, change) => notesOf(zibId)?.completeText(zibId, change),
    triggerExternalTextUpdateVersion: (zibId) => notesOf(zibId)?.rewritten.dispatchEvent(zibId),
    whenEditsAreWritten,
  });
  provide(focusedEditor, { refresh: (zibId) => lineTexts().triggerExternalTextUpdateVersion(zibId) });
}

/** The notes of a knowledge base as outlines ask for them. */
export class ZibNotes implements NotesPort {
  /**
   * onChange passes these ids on as text changes marked as rewritten, which sets them apart from
   * other changes of text.
   */
  readonly rewritten = new EventHub<string>("ZibNotes.rewritten");
  /**
   * Lines to draw anew though their own fields may be the same: a draft has become a Zib, or the
   * name of a tag has arrived or changed.
   */
  private readonly finished = new EventHub<string>("ZibNotes.finished");
  /**
   * By the id that the Zib will have. As long as an entry stands, it hides the stored Zib from
   * text and look.
   */
  private readonly drafts = new Map<string, Draft>();
  /** Nothing for those that have been looked for. Some are there no longer. */
  private readonly tagReads = new Map<string, Promise<unknown> | undefined>();
  /** An item that stands below another one is not listed by itself, so any move can change what these list. */
  private readonly portalsWithSeveralItems = new Set<string>();
  /** The lines with them are on their way. Each outline hears of the same change. */
  private readonly renamedTags = new Set<string>();
  /**
   * Lines that went while changes of other windows were being received. An id leaves the set when
   * its Zib comes into memory again.
   */
  private readonly takenAway = new Set<string>();
  /** Also those that have come back. */
  private readonly everRemoved = new Set<string>();
  private readonly creation: ZibCreation;
  private readonly finishedTodos: FinishedTodos;

  constructor(readonly knowledgeBaseId: string) {
    this.creation = new ZibCreation(knowledgeBaseId);
    this.finishedTodos = new FinishedTodos(knowledgeBaseId);
  }

  /**
   * Reads into memory what is open in this portal, then what the portals among those lines show,
   * at any depth. With equal ids it reads a whole document, or a portal by itself. With another
   * portalId it reads the line as that portal shows it.
   */
  async load(zibId: string, portalId: string, reading: Reading = { seen: new Set() }): Promise<void> {
    const zib = await this.collection.findOneAsync(zibId);
    if (!zib || reading.seen.has(zibId)) return;
    // There is no await between the check and the mark, so of several parallel loads of one id
    // only the first goes on. The others return before it has finished.
    reading.seen.add(zibId);
    const isDocument = zibId === portalId && zib.type !== ZibType.PORTAL;
    // A document is tried as a tag page first, and its tree is fetched only when that gives
    // nothing. A portal goes through its own portal context, whether it is opened by itself or
    // stands in a document.
    const shown =
      (isDocument ? await loadTagPage(zib) : undefined) ??
      (await (isDocument
        ? zib.fetchZibForBuildTreeOfZibs()
        : zib.portalContext(portalId).getOpenDescendantsSortedAsync()));
    // It says how many lines it leaves out.
    if (this.isPortal(portalId)) await inSlices(shown, (line) => line.childrenZibAsync());
    await this.loadPortalsAmong(shown, reading);
  }

  /**
   * Gives the ids of the live lists it has left unread, so that a caller can load them afterwards.
   * Lists in nested portals are among them, since the same array goes down with the reading.
   */
  async loadLines(zibId: string): Promise<readonly string[]> {
    const left: ZibObject[] = [];
    await this.load(zibId, zibId, { seen: new Set(), left });
    return left.map(({ _id }) => _id);
  }

  /**
   * Undefined means that there is no beginning to show ahead of the rest: the note is missing, is
   * a portal, stands in a table, or fetchBeginningOfTree gives nothing. Otherwise these are the
   * ids of the first lines, with the portals among them read.
   */
  async loadBeginning(zibId: string): Promise<ReadonlySet<string> | undefined> {
    const zib = await this.collection.findOneAsync(zibId);
    if (!zib || zib.type === ZibType.PORTAL || (await zib.parentZibAsync())?.isTableView()) return undefined;
    const first = await zib.fetchBeginningOfTree();
    if (!first) return undefined;
    // The array is given only so that live lists are skipped. Their ids go no further.
    await this.loadPortalsAmong(first, { seen: new Set([zibId]), left: [] });
    return new Set(first.map(({ _id }) => _id));
  }

  /** What a portal shows belongs to the portal. */
  private async loadPortalsAmong(lines: readonly ZibObject[], reading: Reading): Promise<void> {
    await this.loadPropertiesOf(lines);
    const portals = lines.filter((line) => line.type === ZibType.PORTAL);
    // A table may have thousands of rows, and reads those that are in sight.
    const listed = portals.filter((portal) => !portal.isTableView());
    const read = reading.left ? listed.filter((portal) => !isSearchPortal(portal)) : listed;
    reading.left?.push(...listed.filter(isSearchPortal));
    await Promise.all(read.map((portal) => this.load(portal._id, portal._id, reading)));
  }

  /** They say where notes show their values. */
  private async loadPropertiesOf(lines: readonly ZibObject[]): Promise<void> {
    // A key that names a note counts as a property only below a parent that has tags. The parent
    // is looked up in memory, so the lines must have been read before.
    const named = lines.flatMap((line) => {
      const slotId = namedByKey(line);
      // Most lines that name a note alone are no properties.
      return slotId && this.find(line.parent ?? undefined)?.typeParentIds().length ? [slotId] : [];
    });
    // Ten rows with the same two columns name twenty slots, of which the Set leaves two to read.
    if (named.length > 0) await this.collection.findManyAsync([...new Set(named)]);
  }

  /**
   * Drafts count, so a line can be written into before it is stored.
   */
  exists(zibId: string): boolean {
    return this.drafts.has(zibId) || this.find(zibId) !== undefined;
  }

  /**
   * The order decides: a portal in the queue view is a queue whatever isTableView says of it, and
   * portals are told apart before the column powerups are looked at. A draft and an unknown id
   * come out as an ordinary line.
   */
  typeOf(zibId: string): EditorNodeType {
    const zib = this.find(zibId);
    if (zib?.type === ZibType.PORTAL) {
      if (isInQueueView(zib)) return EditorNodeType.QUEUE;
      return zib.isTableView() ? EditorNodeType.TABLE : EditorNodeType.PORTAL;
    }
    if (zib?.hasPowerup(Columns)) return EditorNodeType.COLUMNS;
    return zib?.hasPowerup(SingleColumn) ? EditorNodeType.COLUMN : EditorNodeType.ZIB;
  }

  private isPortal(zibId: string): boolean {
    return this.find(zibId)?.type === ZibType.PORTAL;
  }

  /**
   * The draft wins until create has taken it away, even when the Zib is stored by then. A missing
   * value is left out, while an empty array stays: that keeps a line without a second side apart
   * from one whose second side is still empty.
   */
  text(zibId: string): LineText {
    const draft = this.drafts.get(zibId);
    if (draft) return draft.text;
    const { key, value } = this.find(zibId) ?? {};
    return value ? { key: key ?? [], value } : { key: key ?? [] };
  }

  /**
   * Drawing a line is also what starts the reading of tags that are not in memory. This look comes
   * back without waiting for them, and finished has the line drawn again later.
   */
  look(zibId: string, portalId: string): LineLook {
    const draft = this.drafts.get(zibId);
    if (draft) return this.lookOfDraft(draft, portalId);
    const view = this.view(zibId, portalId);
    if (view) this.fetchTags(view);
    return view ? lookOfZib(view) : { hasChildren: false, isCollapsed: false };
  }

  /**
   * A stored line is read without a portal and without fetching its tags, which look would do.
   * Drafts and unknown ids go through look, with the line itself as the portal.
   */
  format(zibId: string): Partial<LineLook> {
    const zib = this.find(zibId);
    return zib && !this.drafts.has(zibId) ? formatOfZib(zib) : this.look(zibId, zibId);
  }

  settings(zibId: string): LineSettings {
    const zib = this.find(zibId);
    return zib ? settingsOf(zib) : {};
  }

  isSource(zibId: string): boolean {
    const zib = this.find(zibId);
    return zib !== undefined && (zib.isLearningSourceFile() || zib.isDrawing());
  }

  /** Tags may stand anywhere, and nobody has read them for this outline. Their names come a moment after the lines. */
  private fetchTags(zib: ZibObject): void {
    for (const id of zib.typeParentIds()) {
      if (this.find(id)) continue;
      // Asks with has, because a finished read leaves undefined behind. A tag that wasn't found is
      // therefore not read again each time the line is drawn.
      if (!this.tagReads.has(id)) {
        const read = this.collection.findOneAsync(id).then(() => this.tagReads.set(id, undefined));
        // Runs before the callback above, which can't start until the current code has ended. So
        // the promise stands here first and undefined replaces it.
        this.tagReads.set(id, read);
      }
      // Each line that meets a running read is told when it ends. After that there is no promise
      // and no event: for a tag that can't be found, the event would lead to look, and look to the
      // next event, without end.
      void this.tagReads.get(id)?.then(() => this.finished.dispatchEvent(zib._id));
    }
  }

  /**
   * A line may be stored as collapsed and have nothing visible below it. Then it hides nothing and
   * doesn't count as closed, nor does a draft.
   */
  isClosed(zibId: string, portalId: string): boolean {
    const view = this.drafts.has(zibId) ? undefined : this.view(zibId, portalId);
    return view?.getIsCollapsed() === true && view.anyChildrenThatAreVisibleInEditor();
  }

  /**
   * Undefined means that there is nothing to fold here: the line is neither a flat search list nor
   * a table other than a simple one, or it is itself what the page shows. In a portal only a
   * stored e of false folds it, so a table without an entry is open.
   */
  isFolded(zibId: string, portalId: string): boolean | undefined {
    const zib = this.find(zibId);
    if (!zib) return undefined;
    const isList = isSearchPortal(zib) && zib[SEARCH_PORTAL_ORDER] === SearchPortalOrder.FLAT_LIST;
    if (!(zib.isTableView() ? !zib[SIMPLE_TABLE] : isList)) return undefined;
    const context = this.find(portalId);
    if (zib === context || zib === tableOnPageOf(context)) return undefined;
    // In portals lines are closed until somebody opens them, and tables open until somebody folds them.
    if (context?.type === ZibType.PORTAL) return context[PORTAL_EXPANDED_ZIB]?.[zibId]?.e === false;
    // Outside of portals the collapsed state of the line in this document counts.
    return zib.portalContext(portalId).getIsCollapsed();
  }

  isFolder(zibId: string): boolean {
    return this.find(zibId)?.isExplicitFolder() === true;
  }

  /**
   * The kind of a draft decides if it says anything about lists. Otherwise the draft is numbered
   * like the line it follows, which may be a draft too: with three new lines after a stored one,
   * the third asks the second, that one the first, and the first asks the stored line.
   */
  isNumbered(zibId: string): boolean {
    const draft = this.drafts.get(zibId);
    if (draft) return draft.kind?.isListItem ?? (draft.like !== undefined && this.isNumbered(draft.like));
    return this.find(zibId)?.isNumbered() ?? false;
  }

  /**
   * A draft is code only through its own kind. Unlike numbering, this is not taken over from the
   * line it follows.
   */
  isCode(zibId: string): boolean {
    const draft = this.drafts.get(zibId);
    return draft ? draft.kind?.codeLanguage !== undefined : this.find(zibId)?.getIsCode() === true;
  }

  /**
   * The last entry of the ancestors is the note itself and is left out. A draft beside another
   * line has the path of that line, while one that was begun as a child has an empty path until it
   * is stored.
   */
  pathTo(zibId: string): string[] {
    const { like, asChild } = this.drafts.get(zibId) ?? {};
    if (like && !asChild) return this.pathTo(like);
    const above = this.find(zibId)?.getAncestors().slice(0, -1) ?? [];
    return above.map((zib) => zib.getKeyAsString());
  }

  /**
   * Gives the ids below a line in the order of the outline. It also notes down portals with
   * several items, because onChange has to tell them of each move.
   */
  shownChildren(zibId: string, portalId: string): readonly string[] {
    const view = this.view(zibId, portalId);
    if (view?.type === ZibType.PORTAL && view.directlyIncludedZibIds().length > 1)
      this.portalsWithSeveralItems.add(zibId);
    const children = view?.visibleChildrenZib() ?? [];
    // On a page that shows a table, the table comes first and then what was written beside it.
    // Other children are left out here.
    const table = zibId === portalId ? tableOnPageOf(this.find(zibId)) : undefined;
    if (table) return [table, ...children.filter((child) => isWrittenBesideTable(child, zibId))].map(({ _id }) => _id);
    // Children with another parent are items of a portal and stay in the list. Only the line's own
    // children can be values that are shown elsewhere, and for these it matters whether the line
    // is the page itself.
    const isOwn = (zib: ZibObject) => zib.parent === zibId;
    const listed = children.filter((zib) => !isOwn(zib) || isListedBelow(zib, zibId === portalId));
    return idsOf(this.finishedTodos.shownOf(listed, () => this.asksForFinished(portalId)));
  }

  /** In a filtered document, and in a list of what is done or of its groups. */
  private asksForFinished(portalId: string): boolean {
    // A filter names its lines itself, so finished to-dos must not be held back from it.
    if (lineFilters.has(portalId)) return true;
    const portal = this.find(portalId);
    if (!portal || !showsSearchResults(portal)) return false;
    // A group is not a search portal itself, so the query is read from the list that it stands in.
    const list = isSearchPortal(portal) ? portal : this.find(portal.parent ?? undefined);
    const query = list?.getSearchPortalQuery().query ?? [];
    // The quotes are part of what is looked for: a string with "Finished" in quotes matches, one
    // with "Finished early" in quotes doesn't.
    return query.some((item) => typeof item === "string" && item.includes('"Finished"'));
  }

  /**
   * Completeness is judged before hidden children are left out. With five children of which four
   * are in memory and one of those is hidden, zibIds has three ids and areAll is false, because
   * four is less than five.
   */
  allChildren(zibId: string) {
    const zib = this.find(zibId);
    const count = zib?.numChildren() ?? 0;
    const children = count > 0 ? zib!.childrenZibLazy() : [];
    const zibIds = children.filter((child) => !child[IS_NOT_SHOWN_IN_EDITOR]).map((child) => child._id);
    return { zibIds, areAll: children.length >= count };
  }

  /**
   * True when some line that is open in this outline has children that aren't in memory. Closed
   * lines are not gone into, since their children aren't drawn, and portals are read by their own
   * load.
   */
  lacksLines(zibId: string, portalId: string): boolean {
    // Grows while it is gone through: outlines from imports can be deeper than calls may nest.
    const open = new Set([zibId]);
    // A Set also visits what is added during the loop, and takes each id once, so the walk ends
    // even if lines lead back to each other.
    for (const id of open) {
      const view = this.view(id, portalId);
      if (!view || view.type === ZibType.PORTAL) continue;
      if (view.getIsCollapsed() || !view.anyChildrenThatAreVisibleInEditor()) continue;
      const { zibIds, areAll } = this.allChildren(id);
      if (!areAll) return true;
      for (const child of zibIds) open.add(child);
    }
    return false;
  }

  /**
   * The children that shownChildren drops below an ordinary line because isListedBelow says no. A
   * note without tags has none, which saves going through its children.
   */
  valuesOutOfSight(zibId: string): string[] {
    if (!this.find(zibId)?.typeParentIds().length) return [];
    return this.allChildren(zibId).zibIds.filter((id) => !isListedBelow(this.find(id)!, false));
  }

  isUnseenValue(zibId: string): boolean {
    const zib = this.find(zibId);
    return zib !== undefined && isUnseenValue(zib);
  }

  isField(zibId: string): boolean {
    const zib = this.find(zibId);
    return zib !== undefined && (zib.getIsSlot() || zib.isSlotProperty() !== undefined);
  }

  /**
   * True when a tag or a note named in the text is not in memory, so that its name could not be
   * written out. loadAllBelow asks this to read names only for lines that need it.
   */
  lacksNames(zibId: string): boolean {
    const zib = this.find(zibId);
    const named = zib ? deepGetZibIdsFromRichText(zib.getText(), this.knowledgeBaseId) : [];
    return [...(zib?.typeParentIds() ?? []), ...named].some((id) => !this.find(id));
  }

  /**
   * For a portal these are the items that it shows, for other lines the children. A portal is
   * complete when each of its items is in memory, even one that isn't shown. The lookup can't fail
   * there, since typeOf has found the Zib to be a portal.
   */
  allListed(zibId: string) {
    if (this.typeOf(zibId) !== EditorNodeType.PORTAL) return this.allChildren(zibId);
    const areAll = this.find(zibId)!
      .directlyIncludedZibIds()
      .every((id) => this.find(id));
    return { zibIds: this.shownChildren(zibId, zibId), areAll };
  }

  /**
   * Makes the rows of a copied table: a header if at least one column has a name, then the body.
   * Column ids and widths go with the first row only, header or not. Undefined if the table is
   * missing or there is no row at all.
   */
  rowsOfTable(zibId: string): TableRowText[] | undefined {
    const table = this.find(zibId);
    if (!table) return undefined;
    // The first entry has the names of the columns. The rest must be in the order of rowsOfTable,
    // since texts and row ids are joined by their index below.
    const [names = [], ...rows] = textsOfTable(table);
    const head = names.some((name) => name.length > 0) ? [{ isHeader: true, cells: names }] : [];
    const { visible = [] } = getTableData(table) ?? {};
    // Options belong to the column, and would be struck out in the copy once that is deleted.
    const hasOptions = visible.map((column) => isSelectProperty(column) && !isNoteProperty(column));
    // Puts the text of an option in the place of the reference to it. When the option isn't in
    // memory, the reference stays as it is.
    const inWords = (cell: RichText) =>
      cell.flatMap((item) => (isRichTextZibReferenceItem(item) && this.find(item._id)?.key) || [item]);
    const rowIds = rowsOfTable(table);
    const body = rows.map((cells, i) => ({
      id: rowIds[i],
      cells: cells.map((cell, at) => withStrokes(hasOptions[at] ? inWords(cell) : cell, this.knowledgeBaseId)),
    }));
    const [first, ...others] = [...head, ...body];
    if (!first) return undefined;
    const columnIds = visible.map(({ _id }) => _id);
    // Widths belong to columns by position, so a column without one needs a null. Three columns
    // with only the second set to 120 give null, 120, null. Tables other than simple ones get no
    // widths.
    const widths = table[SIMPLE_TABLE] && columnIds.map((id) => table[TABLE_WIDTH]?.[id]?.w ?? null);
    return [{ ...first, columnIds, ...(widths && { widths }) }, ...others];
  }

  /**
   * True when the tag that the table lists stands directly below the table, and each row has that
   * tag above it. Without rows it is true as soon as the tag stands there.
   */
  hasOwnRows(tableId: string): boolean {
    const table = this.find(tableId);
    const tag = table?.getTagForSearchPortal();
    if (!table || tag?.parent !== tableId) return false;
    // A row that was deleted may still be named there.
    return table.directlyIncludedZib().every((row) => row.getAncestors().some(({ _id }) => _id === tag._id));
  }

  nameOfTable(zibId: string, rootId: string): RichText {
    const table = this.find(zibId);
    return table ? nameOfTable(table, rootId) : [];
  }

  /**
   * Reads all that stands below the lines, closed or not, with the names in it and the contents of
   * tables and portals. Items of portals are gathered and read by a further call, as they may
   * contain portals again. The shared met makes this end when portals show each other.
   */
  async loadAllBelow(zibIds: readonly string[], met = new Set<string>()): Promise<void> {
    const items: string[] = [];
    await inSlices(await this.collection.findManyAsync([...zibIds]), async (zib) => {
      const all = [zib, ...(await zib.allDescendantsAsync())];
      await this.loadNames(all.filter((each) => this.lacksNames(each._id)));
      for (const each of all) {
        const type = this.typeOf(each._id);
        // Keeps tables and portals, not lines: a line that two portals show may be gone through
        // twice, but neither portal is. Queues are left alone.
        if ((type !== EditorNodeType.TABLE && type !== EditorNodeType.PORTAL) || met.has(each._id)) continue;
        met.add(each._id);
        if (type === EditorNodeType.TABLE) await loadTableTexts(each);
        else items.push(...(await each.directlyIncludedZibSortedAsync()).map(({ _id }) => _id));
      }
    });
    if (items.length > 0) await this.loadAllBelow(items, met);
  }

  /** One text after the other: a single one of them all would name more than is followed. */
  private async loadNames(zibs: readonly ZibObject[]): Promise<void> {
    await this.collection.findManyAsync(zibs.flatMap((zib) => zib.typeParentIds()));
    await Promise.all(zibs.map((zib) => loadReferencedZibs(zib.getText(), this.knowledgeBaseId)));
  }

  /**
   * Undefined takes the filter away. An empty array sets one.
   */
  showOnly(rootId: string, zibIds: readonly string[] | undefined): void {
    if (!zibIds) {
      lineFilters.delete(rootId);
      return;
    }
    const filter = new LineFilter(rootId, zibIds, (id) => this.parentOf(id));
    // Rows of a table or a live list may stand below other documents, so that no way to them leads through it.
    for (const id of zibIds) if (this.isFolded(id, rootId) !== undefined) filter.setExpanded(id, true);
    lineFilters.set(rootId, filter);
  }

  /**
   * A note that stands in nothing and an id that isn't in memory both give undefined, so this
   * can't tell the two apart.
   */
  parentOf(zibId: string): string | undefined {
    return this.find(zibId)?.parent ?? undefined;
  }

  /**
   * Tells whether a line already has the right parent and a key between those of its new
   * neighbours. An empty string and a tilde are the open ends. A line with key "a1" is in place
   * between "a0" and "a2", and also after "a0" with nothing behind it, since "a1" comes before the
   * tilde.
   */
  isInPlace(zibId: string, place: Place, beforeId: string | undefined): boolean {
    const zib = this.find(zibId);
    // Portals keep an order of their own, and are short.
    if (!zib || zib.parent !== place.parentId || this.isPortal(place.parentId)) return false;
    const keyOf = (id: string | undefined, end: string) => {
      // One that is still to be written will find its place.
      if (id === undefined || this.drafts.has(id)) return end;
      // One that another window has taken away says nothing about the place.
      const sibling = this.find(id);
      return sibling?.parent === place.parentId ? sibling.getDirectFractionalIndex() : undefined;
    };
    const key = zib.getDirectFractionalIndex();
    const [low, high] = [keyOf(place.afterId, ""), keyOf(beforeId, "~")];
    // Equal keys count as in place. A neighbour that is missing or has gone to another parent
    // gives undefined, and then the answer is no.
    return low !== undefined && high !== undefined && low <= key && key <= high;
  }

  countReferences(zibId: string, documentId: string): Promise<BacklinkCounts> {
    return countBacklinks(this.find(zibId), documentId);
  }

  isReferredTo(zibId: string): boolean {
    const zib = this.find(zibId);
    return zib !== undefined && isNamedAnywhere(zib);
  }

  /**
   * Called for the dependency alone, which is why findOne is not told to be non-reactive here. The
   * fields limit it to what backlinks rest on.
   */
  dependOnReferences(zibId: string): void {
    this.collection.findOne(zibId, { fields: BACKLINK_FIELDS });
  }

  /**
   * Concepts go first: a concept with a twin among concepts and another among its siblings is
   * reported as the former. Without a key there is nothing to compare.
   */
  async findDuplicates(zibId: string): Promise<"siblings" | "concepts" | undefined> {
    const zib = this.find(zibId);
    if (!zib?.key?.length) return undefined;
    if (zib.type === ZibType.CONCEPT && (await zib.conceptsWithMatchingKey()).length > 0) return "concepts";
    // Notes that stand in nothing are not all in memory.
    const hasTwin = zib.parent
      ? zib.hasSiblingZibsWithMatchingKey()
      : (await zib.siblingZibsWithMatchingKey()).length > 0;
    return hasTwin ? "siblings" : undefined;
  }

  /**
   * Also true for a line that isn't in memory. A portal never counts as empty, even if it shows
   * nothing, while children that are hidden in the editor don't keep a line from it.
   */
  isEmptyApartFromText(zibId: string): boolean {
    const zib = this.find(zibId);
    if (!zib) return true;
    const hasDrawing = Object.keys(zib[DRAWING] ?? {}).length > 0;
    const hasSidePicture = !!imageSlotOfImagePowerup(zib)?.length;
    const hasContent = hasDrawing || hasSidePicture || zib.isLearningSourceFile();
    return zib.type !== ZibType.PORTAL && !hasContent && !zib.anyChildrenThatAreVisibleInEditor();
  }

  canMerge(zibId: string, intoId: string): boolean {
    // All that leads to it would lead to the other one.
    const merged = this.find(zibId);
    if (merged?.isTaggedAsDocument() || merged?.isLearningSourceFile()) return false;
    // An id that isn't in memory, such as that of a draft, is passed over and not refused, so one
    // entry or none may be left.
    const zibs = [zibId, intoId].flatMap((id) => this.find(id) ?? []);
    // Of two marks in a source, one would go from its page. Where quotations were moved into a paper, they are its text.
    const isMarkInSource = (zib: ZibObject) => zib.isDescendantOf(passages().pinOf(zib)?.sourceId);
    // The length is asked because every would also hold for a single mark whose partner isn't in
    // memory.
    if (zibs.length > 1 && zibs.every(isMarkInSource)) return false;
    return !zibs.some((zib) => zib.isPowerup() || isUnmergeableByTags(zib));
  }

  /**
   * Joins the sources of changes into one stream and gives back a function that ends it. Each
   * outline has its own listener here, so the bookkeeping inside runs once per outline for the
   * same change. The sets don't mind an id that comes twice, and tellTagged guards itself.
   */
  onChange(listener: (change: NoteChange) => void): () => void {
    const stopListening = [
      this.rewritten.addListener((zibId) => listener({ zibId, text: true, rewritten: true })),
      this.finished.addListener((zibId) => listener({ zibId, look: true })),
      this.collection.ReactiveStore.changes.addListener(({ _id: zibId, paths, isRemoved }) => {
        if (isRemoved) {
          this.everRemoved.add(zibId);
          // Can only be told now, while the change is being passed on. Later nothing would say
          // which window has removed the line.
          if (this.isFromElsewhere()) this.takenAway.add(zibId);
          listener({ zibId, removed: true });
        }
        // It has come into memory, or something that is computed about it has changed.
        else if (!paths) {
          this.takenAway.delete(zibId);
          // Without paths nothing says which part is meant, so text, children and place are told
          // together.
          listener({ zibId, text: true, children: true, place: true });
          // The others only come into memory, thousands at once.
          if (!this.everRemoved.has(zibId)) return;
          // One that comes back from the trash may stand there alone.
          for (const id of this.portalsWithSeveralItems)
            if (this.find(id)?.directlyIncludedZibsIncludes(zibId)) listener({ zibId: id, shown: true });
        } else {
          for (const path of paths) {
            // The finished to-dos, and the filters below, take in the change before the listener
            // hears of the path, because the listener may ask for the shown children right away.
            this.finishedTodos.follow(zibId, path);
            // Not awaited, as reading the tagged lines takes time. They are told of through
            // finished when it is done.
            if (path === KEY || path === ALIASES) void this.tellTagged(zibId);
            if (path === PARENT) for (const filter of lineFilters.values()) filter.followMove(zibId);
            changesOfPath(zibId, path, (id) => this.parentOf(id)).forEach(listener);
            if (path === PARENT) for (const id of this.portalsWithSeveralItems) listener({ zibId: id, shown: true });
          }
        }
      }),
      this.finishedTodos.changed.addListener(listener),
    ];
    return () => {
      for (const stop of stopListening) stop();
    };
  }

  /** Lines say the names of their tags. This is asked for each line that somebody writes, and most are no tag. */
  private async tellTagged(tagId: string): Promise<void> {
    // A tag that is being told of already counts as none. With two outlines the second call
    // returns here, and the events of the first reach both listeners once.
    const tag = this.renamedTags.has(tagId) ? undefined : this.find(tagId);
    if (!tag?.numTypeChildrenZib()) return;
    // Set before the await and taken back even if the read fails, or later names of this tag would
    // not be told.
    this.renamedTags.add(tagId);
    const ids = await tag.typeChildrenZibIdsAsync().finally(() => this.renamedTags.delete(tagId));
    await inSlices(ids, async (id) => this.finished.dispatchEvent(id));
  }

  isFromElsewhere(): boolean {
    return isRunningWindowReceivers();
  }

  settled(): Promise<void> {
    return waitUntilFinishedAllWriteGuarantees("outline");
  }

  /**
   * Counted under its name and run as an edit of the user. The write guarantee is what settled
   * waits for.
   */
  write<T>(name: string, body: () => Promise<T>): Promise<T> {
    recordWrite(name);
    return writeGuarantee(name, { isUserEdit: true }, body);
  }

  keepWhatIsWritten(): void {
    handOverWhatIsDone("outline");
  }

  /**
   * Makes a line without storing anything, so that typing can go on at once. The id is final:
   * create gives the same one to the Zib, and what names the line by then stays right.
   */
  draft(text: LineText, { zibId = generateId(), ...options }: DraftOptions = {}): string {
    // Replaced before the next statement, because the function given to a Promise runs at once.
    // The empty one only gives the variable a value from the start.
    let settle: Draft["settle"] = () => {};
    const created = new Promise<void>((resolve) => {
      settle = resolve;
    });
    // Whoever creates the line hears of a failure.
    created.catch(() => {});
    this.drafts.set(zibId, { ...options, text, created, settle });
    return zibId;
  }

  /** The value of a property that a note has none for. Its Zib is made with the first words, in one step with them. */
  draftProperty(ownerId: string, slotId: string): string {
    // The reference to the column is the key of such a note, and the value starts empty.
    const zibId = this.draft({ key: createRichTextWithSingleReferenceFromId(slotId), value: [] });
    // This mark makes writeText take the way through createProperty, where the place follows from
    // owner and column and not from the outline.
    this.drafts.get(zibId)!.property = { zibId: ownerId, slotId };
    return zibId;
  }

  private async createProperty(zibId: string, { text, property }: Draft): Promise<void> {
    const [owner, slot] = await this.collection.findManyAsync([property!.zibId, property!.slotId]);
    // Thrown while writeText waits, before it deletes the draft, so the words stay readable in the
    // outline.
    if (!owner || !slot) throw new Error("The row or the column of this text is gone");
    const fields = { _id: zibId, [TYPE]: ZibType.DESCRIPTOR, [KEY]: text.key, [VALUE]: text.value };
    // The id comes from the draft, so the line keeps its identity in outlines that already show
    // it.
    const zib = await createChildZib(owner, fields, await indexOfNewValue(owner, slot._id), WITH_NEW_ID);
    // A column may say in which direction its values become cards, and a new value has to take
    // that over.
    const cards = slot[GENERATE_CARDS_FOR_COLUMN];
    if (cards) await zib.setCardDirectionFromGenerateCards(cards);
    await zib.markTemplateInstanceAsChangedAfterCreation();
  }

  /**
   * Stores a draft at a place. Without a draft under this id, as after an earlier creation, there
   * is nothing to do. Drawings and pictures follow only when the Zib is there, since they are
   * written to it.
   */
  async create(zibId: string, place: Place): Promise<void> {
    const draft = this.drafts.get(zibId);
    if (!draft) return;
    const creating = this.createFromDraft(zibId, draft, place);
    // Handed over before the await below, so that text written from now on waits for this very
    // creation and fails with it.
    draft.settle(creating);
    try {
      await creating;
    } finally {
      // It is also there when only what makes it a to-do or an answer has failed.
      if (this.find(zibId)) {
        // If no Zib has come about, the draft stays and the line keeps its text.
        this.drafts.delete(zibId);
        // What was written meanwhile was hidden behind the draft.
        this.finished.dispatchEvent(zibId);
      }
    }
    // Read after the creation, because createFromDraft puts the settled text in the place of the
    // pasted one.
    const { key, value = [] } = draft.text;
    const text = { key, value: [...value, ...(draft.kind?.sidePicture ?? [])] };
    const zib = hasLinkedDrawings(text) && this.find(zibId);
    // In the same step for undo.
    if (zib) await keepCopiedDrawings(zib);
    this.keepImages(zibId, text);
    const table = draft.kind?.table && this.find(zibId);
    if (table) void import("../../images/web_images.ts").then((images) => images.keepWebImagesOfTable(table));
  }

  isDraft(zibId: string): boolean {
    return this.drafts.has(zibId);
  }

  makeRoom(place: Place, count: number): Promise<KeptPlace[]> {
    return this.creation.makeRoom(place, count);
  }

  async findNamed(names: readonly string[]): Promise<void> {
    const { findNamedNotes } = await import("../../clipboard/line_writing.ts");
    await findNamedNotes(names, this.knowledgeBaseId);
  }

  /**
   * Starts the work for pictures from the web, for pictures whose words are unread and for linked
   * drawings, and returns without waiting. The code for pictures is loaded only when the text has
   * such pictures.
   */
  keepImages(zibId: string, text: LineText): void {
    const [fromWeb, unread] = [webImagesIn(text), unreadImagesIn(text)];
    if (fromWeb.length > 0) {
      void import("../../images/web_images.ts").then(({ keepWebImages }) => keepWebImages(zibId, fromWeb));
    }
    if (unread.length > 0) {
      void import("../../images/image_words.ts").then(({ keepImageWords }) => keepImageWords(zibId, unread));
    }
    const zib = hasLinkedDrawings(text) && this.find(zibId);
    if (zib) void this.keepStrokes(zib);
  }

  /** With the paste that has brought them: to the user both are one action. */
  private async keepStrokes(zib: ZibObject): Promise<void> {
    const { ownLinkedDrawings } = await import("#client/model/payloads/linked_drawings.ts");
    await writeGuarantee("keepCopiedStrokes", async () => {
      // Called before the writing that it is to join to the earlier step of undo.
      undoHistory.continueWritingOf(zib._id);
      await ownLinkedDrawings(zib);
    });
  }

  /**
   * Text without unsettled parts comes back as the same object, and nothing is loaded or written.
   * Otherwise the named notes are looked up before the write guarantee begins, so that the search
   * is no part of it.
   */
  async settle(text: LineText): Promise<LineText> {
    if (!hasUnsettledParts(text)) return text;
    const { settleLineText } = await import("../../clipboard/line_writing.ts");
    // namesIn goes through lines with children, so the text is dressed up as a line that has none.
    await this.findNamed(namesIn([{ ...text, children: [] }]));
    return writeGuarantee("settlePastedText", () => settleLineText(text, this.knowledgeBaseId));
  }

  /**
   * Stores what was written in one of three ways. The draft of a property becomes a Zib with this
   * text, any other draft is waited for and then updated, and a stored line is updated directly.
   */
  async writeText(zibId: string, text: LineText, writtenOn?: LineText): Promise<void> {
    // Taken before the first await, since the focus may be elsewhere afterwards.
    const write = takeFocusOfTyping(zibId);
    const draft = this.drafts.get(zibId);
    // At once, so that outlines read the newest words, and so does a creation that hasn't taken
    // the text yet.
    if (draft) draft.text = text;
    if (draft?.property) {
      await write(() => writeGuarantee("typing", { isUserEdit: true }, () => this.createProperty(zibId, draft)));
      this.drafts.delete(zibId);
      this.finished.dispatchEvent(zibId);
      return;
    }
    // For a draft that nobody has tried to create yet, this waits until somebody does. If the
    // creation fails, the error goes to the caller.
    await draft?.created;
    const hasWords = text.key.length > 0 || !!text.value?.length;
    // Only words bring a line back. Emptying one that was removed elsewhere leaves it removed.
    if (hasWords) await this.bringBackIfTaken(zibId);
    await write(async () => {
      // Looked up only now, because the line may have come or gone during the awaits above.
      const zib = this.find(zibId);
      // Has to be found out before the update, after which the text is no longer empty. It is true
      // for the first words in an empty, childless line of a recording's notes.
      const isBegun = hasWords && zib?.isTextEmpty() && !zib.hasChildren() && notesOfRecording().include(zib);
      await zib?.updateZibProperties({ key: text.key, value: text.value }, writtenOn);
      // Such a line counts as created when its first words come. Kept out of undo, so that taking
      // back the words is one step.
      if (isBegun) await zib?.update({ [CREATED_AT]: currentTimeMs() }, { dontAddToUndoRedo: true });
    });
  }

  /**
   * Applies a later addition to a text without a step of undo. The change runs on several texts,
   * and on that of a draft both before and after it is stored, so it must depend on its argument
   * alone and bear being applied to its own result.
   */
  async completeText(zibId: string, change: (text: LineText) => LineText): Promise<void> {
    const draft = this.drafts.get(zibId);
    if (draft) draft.text = change(draft.text);
    // Its first words make it, and they wait for this.
    if (draft?.property) return;
    await draft?.created;
    // The texts held for undo get the same change, or undo would bring back the incomplete one.
    undoHistory.completeTexts(zibId, change);
    // Read after the creation, so that what was typed in the meantime is kept.
    const { key, value } = change(this.text(zibId));
    await this.find(zibId)?.update({ [KEY]: key, ...(value && { [VALUE]: value }) }, { dontAddToUndoRedo: true });
  }

  /** By another window. What is written into it now brings it back. */
  wasTakenAway(zibId: string): boolean {
    return this.takenAway.has(zibId);
  }

  /** Somebody writes on in what another window has removed: the words need their place. */
  private async bringBackIfTaken(zibId: string): Promise<void> {
    // A line that was removed in this window has no mark and stays removed.
    if (this.exists(zibId) || !this.wasTakenAway(zibId)) return;
    await bringBackZib(zibId, this.knowledgeBaseId);
    notices().info(translate("This note was deleted in another window. It is back, because you wrote in it."));
  }

  /**
   * Moves lines to a place, perhaps in another portal. First they are brought out from under an
   * item or given a home, where the place asks for that. Then they are put in order in a live list
   * or moved by the root. Only then is the portal they have left looked at, since before that it
   * still has its lines.
   */
  async move(zibIds: readonly string[], from: { portalId: string }, to: Place): Promise<void> {
    if (zibIds.length === 0) return;
    const [root, parent] = await Promise.all([to.portalId, to.parentId].map((id) => this.collection.findOneAsync(id)));
    // Another window has removed the place meanwhile: the lines stay where they are.
    if (!root || !parent) return;
    const moved = parent.getHasAncestorWithPrivatePowerup() ? await this.collection.findManyAsync([...zibIds]) : [];
    // Gathered before the move, because afterwards these lines would have a private ancestor too.
    // They are the ones that come into the private part from outside.
    const unhidden = moved.filter((zib) => !zib.getHasAncestorWithPrivatePowerup());
    const isLeavingPortal = from.portalId !== to.portalId;
    const becomeItems = this.creation.isAmongItems(to);
    const isList = becomeItems && isSearchPortal(root);
    // Rows of one list are rows wherever they stand at home.
    const areRows = isList && root.rootDirectlyIncludedZibsIncludes(zibIds[0]);
    if (becomeItems && !areRows) await this.moveBesideItemAbove(zibIds, root);
    // Only lines from a document get a new home. Those from another portal stay at home where they
    // are and change the portal alone.
    if (becomeItems && isLeavingPortal && !this.isPortal(from.portalId)) await this.moveHome(zibIds, root, to);
    // Asked before moveZibs, while parentOf still gives the old parent. Items of a portal keep
    // their parent, so they don't count.
    const hasNewParent = !becomeItems && zibIds.some((id) => this.parentOf(id) !== to.parentId);
    if (isList) await this.moveInList(zibIds, from, root, this.creation.indexAt(to));
    else
      await root.moveZibs(zibIds, parent, this.creation.indexAt(to), {
        ...(isLeavingPortal && { previousPortalId: from.portalId, removeFromPreviousPortal: true }),
        // As they stood on screen. At home they may stand in another order than in a portal.
        forceNewOrder: true,
        // What leaves the answers of a card is none any longer.
        matchNewParentCardItemState: hasNewParent && !to.withQuestion,
      });
    if (isLeavingPortal) await this.deletePortalIfEmpty(from.portalId);
    for (const zibId of zibIds) this.keepInFilter(zibId, to);
    // Waits until the move is written and is not awaited itself, so the question doesn't hold up
    // the caller.
    if (unhidden.length > 0) void this.settled().then(() => askToUnshare(unhidden));
  }

  /** What a search lists stays at home: only the order of the list is another one. */
  private async moveInList(
    zibIds: readonly string[],
    { portalId }: { portalId: string },
    list: ZibObject,
    position: number,
  ): Promise<void> {
    const lines = await this.collection.findManyAsync([...zibIds]);
    await placeAmongItems(list, lines, { position, placeAmongItems: true, allowMakeRoot: true });
    // Lines from another portal have to be taken out of it, or both would show them.
    if (portalId !== list._id && this.isPortal(portalId)) await this.find(portalId)?.removeZibsFromPortal(zibIds);
  }

  /** What somebody has just written or put there stays in view, though no search has found it. */
  private keepInFilter(zibId: string, { parentId, portalId }: Place): void {
    // A line whose parent is another note, such as an item of a portal, was not put below this one
    // and is left out.
    if (this.parentOf(zibId) === parentId) lineFilters.get(portalId)?.setIncluded(zibId, true);
  }

  /** What stands below an item of a portal is shown there, so it cannot be an item itself before it has left. */
  private async moveBesideItemAbove(zibIds: readonly string[], portal: ZibObject): Promise<void> {
    // The first line speaks for all, so they have to stand below the same item.
    const above = (await this.find(zibIds[0])?.getAncestorsAsync())?.slice(0, -1);
    const item = above?.find((zib) => portal.directlyIncludedZibsIncludes(zib._id));
    if (!item) return;
    // Right behind the item as its sibling: at position 3 the lines go to 4. An item without a
    // position counts as 0, which gives 1.
    const position = (item.positionAmongSiblings() ?? 0) + 1;
    const options = { forceNewOrder: true, matchNewParentCardItemState: true };
    await portal.moveZibs(zibIds, await item.parentZibAsync(), position, options);
  }

  /** What is moved out of a document into a portal leaves its old place, as long as the lines there have a home themselves. */
  private async moveHome(zibIds: readonly string[], portal: ZibObject, to: Place): Promise<void> {
    const { parent, position } = this.creation.homeOfItem(to);
    const around = (await parent?.getAncestorsAsync()) ?? [];
    // If the new home is one of the moved lines or stands below one, a line would come to stand in
    // itself. Then all of them stay, as they do when there is no home.
    if (!parent || [parent, ...around].some(({ _id }) => zibIds.includes(_id))) return;
    await portal.moveZibs(zibIds, parent, position, { forceNewOrder: true, matchNewParentCardItemState: true });
  }

  async questionBeforeRemoval(zibIds: readonly string[], shownIn: ShownIn, reason = reasonToRemove(zibIds)) {
    const zibs = await this.collection.findManyAsync([...zibIds]);
    return zibs.length > 0 ? questionBeforeRemoval(zibs, shownIn, reason) : undefined;
  }

  async remove(
    zibIds: readonly string[],
    portalId: string,
    reason = reasonToRemove(zibIds),
    met = new Set<string>(),
  ): Promise<void> {
    const zibs = await this.collection.findManyAsync([...zibIds]);
    // Other documents may show nothing but these.
    const below = (await Promise.all(zibs.map((zib) => zib.allDescendantsAsync()))).flat();
    // Gathered before anything is removed, while the lines can still be asked which portals show
    // them.
    const portals = await Promise.all([...zibs, ...below].map((zib) => zib.directlyIncludedPortalsInAsync()));
    const own = await this.linesOnlyIn([...zibs, ...below]);
    // Only portals that were named for removal leave their lines in their place. Those of portals
    // further below go with them.
    for (const portal of zibs) await putInPlaceOf(portal, own.get(portal) ?? []);
    // Two lines can show each other.
    for (const id of zibIds) met.add(id);
    // Lines that have just got a parent stay. The others stand nowhere once their portal is gone,
    // so they are removed first, by the same method.
    const left = new Set([...own.values()].flat().filter(({ _id, parent }) => !parent && !met.has(_id)));
    if (left.size > 0) await this.remove(idsOf([...left]), portalId, reason, met);
    await removeZibs(zibs, reason, { skipLargeDeletionConfirmation: true });
    // Also the portal the user was in, even if it lists none of the lines. deletePortalIfEmpty
    // passes over anything that isn't an ordinary portal.
    const portalIds = new Set([portalId, ...portals.flat().map(({ _id }) => _id)]);
    for (const id of portalIds) await this.deletePortalIfEmpty(id);
  }

  /**
   * By the portal, what was written in it and stands nowhere else: without these portals nobody would find it again. What a
   * search lists was written elsewhere.
   */
  private async linesOnlyIn(zibs: readonly ZibObject[]): Promise<Map<ZibObject, ZibObject[]>> {
    const portals = new Set(zibs.filter(isOrdinaryPortal));
    // A line without a parent that is no page and that nothing refers to. If two portals show it,
    // it counts only when both are among the given ones. The Set compares objects, so this relies
    // on one object for each Zib.
    const isOnlyThere = async (zib: ZibObject) => {
      if (zib.parent || isPage(zib) || this.isReferredTo(zib._id)) return false;
      return (await zib.directlyIncludedPortalsInAsync()).every((portal) => portals.has(portal));
    };
    const found = new Map<ZibObject, ZibObject[]>();
    for (const portal of portals) {
      const items = await portal.directlyIncludedZibSortedAsync();
      // A filter can't wait for promises, so the answers are gathered first and joined to the
      // items by index.
      const areOnlyThere = await Promise.all(items.map(isOnlyThere));
      found.set(
        portal,
        items.filter((_, i) => areOnlyThere[i]),
      );
    }
    return found;
  }

  /**
   * Takes lines out of a portal and leaves them at home. Those that stand in this portal alone are
   * deleted instead, as nobody would find them again.
   */
  async removeFromPortal(zibIds: readonly string[], portalId: string): Promise<void> {
    const portal = this.find(portalId);
    const own = portal && (await this.linesOnlyIn([portal])).get(portal);
    const left = idsOf(own ?? []).filter((id) => zibIds.includes(id));
    // The trash has them.
    if (left.length > 0) await this.remove(left, portalId);
    await portal?.removeZibsFromPortal(zibIds, true);
    await this.deletePortalIfEmpty(portalId);
  }

  /** No caret could get into it again. Search portals fill themselves. */
  private async deletePortalIfEmpty(portalId: string): Promise<void> {
    const portal = this.find(portalId);
    if (!portal || !isOrdinaryPortal(portal)) return;
    const items = await portal.portalContext(portalId).visibleChildrenZibAsync();
    // A portal with children of its own is kept even when it shows no items.
    if (items.length === 0 && !portal.hasChildren()) await portal.remove(RemoveReason.EMPTY_PORTAL);
  }

  /** The line that stays also stays what it is: text does not become a heading, and an open to-do is not done. */
  async merge(
    zibId: string,
    intoId: string,
    textBefore?: LineText,
    hasTakenAnswers?: boolean,
  ): Promise<readonly string[]> {
    const [zib, into] = await this.collection.findManyAsync([zibId, intoId]);
    // With one of the two gone nothing is merged, and no ids come back.
    if (!zib || !into) return [];
    // Read before the merge, while each line still has its own ids. If the first gives A and B and
    // the second gives B, only A is returned.
    const namedBy = new Set(await zib.referencedZibIdsAsync());
    for (const id of await into.referencedZibIdsAsync()) namedBy.delete(id);
    // A question is no answer to itself.
    const codes = zib.parent === intoId ? [...formatPowerups, MultiLineCard] : formatPowerups;
    for (const code of codes) if (zib.hasPowerup(code)) await zib.removePowerupByCode(code);
    await into.mergeAll([zib], { askAboutValues: false, textBefore, hasTakenAnswers });
    return [...namedBy];
  }

  async leadReferences(zibIds: readonly string[], fromId: string, toId: string): Promise<void> {
    const [from, to] = await this.collection.findManyAsync([fromId, toId]);
    if (from && to) await leadReferences(await this.collection.findManyAsync([...zibIds]), from, to);
  }

  async renameClozes(zibId: string, text: LineText, newIds: ReadonlyMap<string, string>): Promise<void> {
    const zib = this.find(zibId);
    if (!zib) return;
    // An id without a new name stays: with a renamed to x, the list a, b becomes x, b. Text and
    // list are then written in one update, so that they fit each other at each moment, and the
    // cards follow.
    const off = zib[ZibFieldKeys.DISABLED_CLOZE_IDS]?.map((id) => newIds.get(id) ?? id);
    await zib.update({ [KEY]: text.key, [VALUE]: text.value, ...(off && { [ZibFieldKeys.DISABLED_CLOZE_IDS]: off }) });
    await cardUpkeep().renameClozes(zib, newIds);
  }

  async moveCards(fromId: string, toId: string, withBack?: boolean, clozeIds?: readonly string[]): Promise<void> {
    // Without a target nothing is moved. A source that can't be found is handed on as its bare id.
    const to = this.find(toId);
    // Another window may have cut the words: this one needn't have read their line.
    if (to)
      await cardUpkeep().moveCards((await this.collection.findOneAsync(fromId)) ?? fromId, to, withBack, clozeIds);
  }

  async takeSection(zibId: string): Promise<void> {
    await this.find(zibId)?.pullSiblingsBelowUnderneathOnCollapse();
  }

  async setCollapsed(zibIds: readonly string[], portalId: string, isCollapsed: boolean): Promise<void> {
    await inSlices(zibIds, async (id) => this.view(id, portalId)?.setIsCollapsed(isCollapsed));
  }

  /**
   * Opens a line and what is below it. Without firstLines the whole tree is opened. With it, the
   * walk goes down in the order of the outline and stops when that many lines have been met.
   */
  async expandAll(zibId: string, portalId: string, firstLines?: number): Promise<void> {
    const rest = await this.collection.findManyAsync([zibId]);
    const met = new Set<string>();
    const open = async (zib: ZibObject) => {
      met.add(zib._id);
      if (!zib.hasChildren()) return;
      const view = zib.portalContext(portalId);
      if (view.getIsCollapsed()) await view.setIsCollapsed(false);
      // One line can't add more than firstLines to what is shown, so with 50 a line of 3000
      // children has 50 of them read.
      const children = firstLines
        ? await this.collection.findManyFromNumberIdsAsync(zib.childrenZibNumberIds().slice(0, firstLines))
        : await zib.childrenZibAsync();
      // Reversed because pop takes from the end: children A, B, C are pushed as C, B, A, and A is
      // next. Ids for which no Zib was found are left out.
      for (const child of children.toReversed()) if (child && !met.has(child._id)) rest.push(child);
    };
    // The first lines in their order; all of them level by level, which reads many at once.
    if (firstLines) while (rest.length > 0 && met.size < firstLines) await open(rest.pop()!);
    else while (rest.length > 0) await inSlices(rest.splice(0), open);
  }

  async tag(zibIds: readonly string[], tagId: string): Promise<void> {
    const { tagNotes } = await import("../pasting/pasted_tags.ts");
    await tagNotes(await this.collection.findManyAsync([...zibIds]), await this.collection.findOneAsync(tagId));
  }

  async addPortal(zibId: string, afterId: string, portalId: string): Promise<string | undefined> {
    const [zib, root] = await this.collection.findManyAsync([zibId, portalId]);
    // Below the title it comes first.
    const options = { forceAddPortal: true, addAsChildOfSourceId: afterId === portalId };
    await keepAsPage(zib);
    const portal = await root?.makeVisibleInDocumentOrCreatePortal(afterId, zib, undefined, options);
    // Behind an item of a portal, which is at home elsewhere.
    if (portal && !portal.portalContext(portalId).filteredIsVisibleInPortal()) {
      // With the portal as the parent, the new one becomes an item of it, right behind the line
      // that was named.
      const position = this.creation.indexAt({ portalId, parentId: portalId, afterId });
      await portal.addToPortal(portalId, { position, placeAmongItems: true });
    }
    return portal?._id;
  }

  async showInPortalAt(zibIds: readonly string[], place: Place): Promise<void> {
    await this.creation.showInPortalAt(await this.collection.findManyAsync([...zibIds]), place);
  }

  async removeFormat(zibIds: readonly string[], format: LineFormat): Promise<void> {
    for (const zib of await this.collection.findManyAsync([...zibIds])) await removerByFormat[format](zib);
  }

  async showBullet(zibId: string): Promise<void> {
    const zib = this.find(zibId);
    // A bullet can be missing in two ways. If the line's own setting hides it, only that one is
    // cleared, otherwise the other.
    if (zib?.getIsIndividualNoBullet()) await zib.setIndividualNoBullet(false);
    else await zib?.setNoBullet(false);
  }

  async applyKind(zibId: string, kind: LineKind): Promise<void> {
    const { applyLineKind } = await import("../../clipboard/line_writing.ts");
    const zib = this.find(zibId);
    if (zib) await applyLineKind(zib, kind);
  }

  async markAsCard(zibId: string, delimiter: string): Promise<void> {
    await this.find(zibId)?.setDelimiterInfo(delimiter);
  }

  async removeColumn(zibId: string): Promise<void> {
    await this.find(zibId)?.deleteColumn();
  }

  async setColumnWidths(widths: ReadonlyMap<string, number>): Promise<void> {
    for (const [id, width] of widths) {
      // The property holds rich text, so a width of 240 is stored as a list with the string "240".
      await this.find(id)?.setPowerupProperty(SingleColumn, PowerupSlotCodes.SingleColumn.Width, [String(width)]);
    }
  }

  async toggleTodo(zibId: string): Promise<void> {
    await this.find(zibId)?.toggleTodoStatus();
  }

  async documentEdited(rootId: string): Promise<void> {
    const document = this.find(rootId);
    if (document) await recordEditedDocument(document);
  }

  indentedBelowPortal(): void {
    recordIndentIntoPortal();
  }

  answersOutdented(): void {
    recordOutdentOfAnswer();
  }

  lineIndented(newParentId: string): void {
    recordIndent(this.find(newParentId));
  }

  /**
   * True for an option of a multiple choice card only until the record says that an option has
   * been added.
   */
  isHeldAsOption(zibId: string): boolean {
    return this.find(zibId)?.getIsMultiChoiceCardItem() === true && !hasEverAddedOption();
  }

  undo(): Promise<void> {
    return undoHistory.undo();
  }

  redo(): Promise<void> {
    return undoHistory.redo();
  }

  /**
   * Looked up at each use and not kept, because this object stays in the map even when the
   * collection is no longer open.
   */
  private get collection() {
    return getZibCollection(this.knowledgeBaseId);
  }

  /**
   * Takes undefined too, so the parent of a top note can be passed on without a check.
   */
  private find(zibId: string | undefined): ZibObject | undefined {
    return this.collection.findOne(zibId, { reactive: false });
  }

  private view(zibId: string, portalId: string): PortalView | undefined {
    return this.find(zibId)?.portalContext(portalId);
  }

  /**
   * A draft looks like the line it continues, which may be a draft as well. A kind replaces all of
   * that except the missing bullet, which still comes from the line before.
   */
  private lookOfDraft({ like, asChild, isCardItem, kind }: Draft, portalId: string): LineLook {
    const example: Partial<LineLook> = like ? this.look(like, portalId) : {};
    const { todo, isListItem, hasNoBullet } = example;
    // Begun below a question, the line is an answer if that question is answered below. Begun
    // beside another line, it is one if that line is.
    const isAnswer = isCardItem || (asChild ? example.isAnsweredBelow : example.isCardItem);
    // A new line after a finished to-do is an open one.
    const own = kind ? lookOfKind(kind) : { todo: todo && ("open" as const), isListItem, isCardItem: isAnswer };
    return { ...own, hasNoBullet, hasChildren: false, isCollapsed: false };
  }

  /** The line before it may be missing too. */
  private behindStored(place: Place): Place {
    let { afterId } = place;
    // Goes back through the drafts to the last stored line. With A stored, B drafted behind A and
    // C behind B, C is created behind A. A draft that nobody has tried to create has no place and
    // ends the search with undefined.
    while (afterId && this.drafts.has(afterId)) afterId = this.drafts.get(afterId)!.place?.afterId;
    return { ...place, afterId };
  }

  private async createFromDraft(zibId: string, draft: Draft, place: Place): Promise<void> {
    const { kind } = draft;
    // Set before anything can fail or wait, because a later draft finds its way past this one
    // through it.
    draft.place = place;
    // Its creation has failed. This one would become a note of its own, far from here.
    if (this.drafts.has(place.parentId)) throw new Error("The line above is missing");
    // It stands right below what the outline shows, and would vanish from there.
    if (place.parentId === place.portalId) await this.bringBackIfTaken(place.parentId);
    const pasted = kind || hasUnsettledParts(draft.text) ? await import("../../clipboard/line_writing.ts") : undefined;
    // Put back into the draft, since create reads the settled text from there and outlines show it
    // meanwhile.
    if (pasted) draft.text = await pasted.settleLineText(draft.text, this.knowledgeBaseId);
    const zib = await this.creation.createLine(zibId, draft.text, draft, this.behindStored(place));
    this.keepInFilter(zibId, place);
    // The module is there for sure, because a kind alone is enough to load it above.
    if (kind) await pasted!.applyLineKind(zib, kind);
  }
}

/**
 * A portal without a stored type counts as an ordinary one.
 */
const isOrdinaryPortal = (zib: ZibObject): boolean =>
  zib.type === ZibType.PORTAL && (zib[PORTAL_TYPE] ?? PortalType.PORTAL) === PortalType.PORTAL;

const idsOf = (zibs: readonly ZibObject[]) => zibs.map(({ _id }) => _id);

/**
 * The first line takes the position of the portal and the others follow it. With no lines, or for
 * a portal without a parent, nothing happens: the lines stay without a parent, and remove then
 * deletes them too.
 */
async function putInPlaceOf(
  portal: ZibObject,
  [first, ...extraFollowingSiblings]: readonly ZibObject[],
): Promise<void> {
  const parent = first && (await portal.parentZibAsync());
  if (parent) await first.setParent(parent, portal.positionAmongSiblings(), { extraFollowingSiblings });
}

const reasonToRemove = ({ length }: readonly string[]): RemoveReason =>
  length > 1 ? RemoveReason.EDITOR_REMOVE_IN_RANGE : RemoveReason.EDITOR_REMOVE_SINGLE_LINE;
