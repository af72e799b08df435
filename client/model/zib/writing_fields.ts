import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { type RichText, RichTextElementKind } from "#client/records/rich_text.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import type { FindOptions, WriteOptions } from "#client/storage/documents/document_collection.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { getDatabaseName } from "#client/storage/ids/database_name.ts";
import { execQuery } from "#client/storage/sqlite/databases.ts";
import { zibChanges } from "#client/storage/tinygraph/needs.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { TinyGraphNode } from "#client/storage/tinygraph/tiny_graph_node.ts";
import { toasts } from "../needs.ts";
import { FIRST_ORDER_KEY } from "../order_keys.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { propertiesChanged, zibChangeListeners } from "./zib_events.ts";
import { getTinyGraph, getTinyGraphAsync, getZibCollection, numberIdOrWarn } from "./zib_lookup.ts";
import { defineZibMethods, type PortalView, viewInPortal, type ZibObject } from "./zib_object.ts";

type QueryToExecute = Parameters<typeof execQuery>[1];

/** What every other family stands on: writing fields, finding the Zib again, its text and type. */
export interface Basics {
  /**
   * The one door for writing fields. Maps stored keys, or paths made with `fieldPath`, to new values. An absent value
   * clears a field and removes an entry, so never spread optional fields into a change set.
   */
  update(changes: ChangeSet, options?: WriteOptions): Promise<void>;

  /** The Zib as its collection has it now, nothing once it is removed. The reader depends on what the options name. */
  refind(options?: FindOptions): ZibObject | undefined;
  /** For computations that only want to run again when one of the fields changes. */
  reactOnUpdates(options?: FindOptions): ZibObject | undefined;
  /** The Zib as the portal or document shows it. Its own id stands for its own document. */
  portalContext(portalId: string): PortalView;

  getTinyGraph(): TinyGraph;
  getTinyGraphAsync(): Promise<TinyGraph>;
  getDatabaseName(): string | undefined;
  execQuery(query: QueryToExecute): ReturnType<typeof execQuery>;

  /** The key, and after a card delimiter the value if there is one. */
  getText(): RichText;
  getKeyAsString(): string;
  /** The same; loads the Zibs that the texts refer to, and wakes the reader when they have come. */
  getKeyAsStringAsyncReactive(): string;
  isTextEmpty(): boolean;
  /** Nothing to lose: no text, no drawing and no children but properties and embedded searches. */
  isEmpty(): boolean;
  /** Made in the last five minutes, and nothing was added to it yet. */
  isSomewhatNew(): boolean;
  getType(): ZibType | null | undefined;
  /** The properties of a tag stay descriptors. */
  setType(type: ZibType, adjustBackCard?: boolean): Promise<void>;
  getDirectFractionalIndex(): string;

  /** For the console: what the graph index holds of the Zib, and its raw links there. */
  _getInfoFromTinyGraph(): unknown;
  _getAllRawLinksForZib(): unknown;
  tg(): unknown;
  tgr(): unknown;
  /** For the console: the Zib in the graph index, with ways to those around it. */
  getTinygraphObject(): TinyGraphNode | undefined;
  addDebugTooltip(entry: unknown): Promise<void>;
  addDebugText(...parts: unknown[]): Promise<void>;
}

declare module "./zib_object.ts" {
  interface ZibObject extends Basics {}
}

const SOMEWHAT_NEW_MS = 5 * 60_000;
const SIDES = [ZibFieldKeys.KEY, ZibFieldKeys.VALUE] as const;

defineZibMethods<Basics>(
  { write: ["setType", "addDebugText"] },
  {
    async update(changes, options) {
      const { _id, owner, ...fields } = changes;
      const changesKey = ZibFieldKeys.KEY in fields;
      const changesText = changesKey || ZibFieldKeys.VALUE in fields;
      // Fields change in place, so these must be read before.
      const before = { key: this.key ?? undefined, value: this.value ?? undefined };
      zibChanges().emitZibChanged(this._id);
      await getZibCollection(this.owner).update(this._id, { $set: fields }, options);

      if (changesKey && this.parent && firstReference(this.key) !== firstReference(before.key)) {
        propertiesChanged.dispatchEvent({ owner: this.owner, zibId: this.parent });
      }
      for (const side of changesText ? SIDES : []) {
        const [previous, next] = [before[side], this[side] ?? undefined];
        const change = { _id: this._id, knowledgeBaseId: this.owner, previous, next };
        if (previous !== next) zibChangeListeners[side].dispatchEvent(change);
      }
      if (changesText && this.parent && holdsPluginSlot(this)) zibChanges().emitZibChanged(this.parent);
    },

    refind(options) {
      return getZibCollection(this.owner).findOne(this._id, options);
    },
    reactOnUpdates(options) {
      return this.refind(options);
    },
    portalContext(portalId) {
      return viewInPortal(this, portalId);
    },

    getTinyGraph() {
      return getTinyGraph(this.owner);
    },
    getTinyGraphAsync() {
      return getTinyGraphAsync(this.owner);
    },
    getDatabaseName() {
      return getDatabaseName(this.owner);
    },
    execQuery(query) {
      return execQuery(this.owner, query);
    },

    getText() {
      const key = this.key ?? [];
      return this.value ? [...key, { i: RichTextElementKind.CARD_DELIMITER }, ...this.value] : key;
    },
    getKeyAsString() {
      return RichTextStore.toString(this.key, { knowledgeBaseId: this.owner, excludeImages: true });
    },
    getKeyAsStringAsyncReactive() {
      const collection = getZibCollection(this.owner);
      collection.findManyAsyncReactive(RichTextStore.getZibIdsFromRichText(this.getText()), {
        fields: { [ZibFieldKeys.KEY]: 1 },
      });
      return this.getKeyAsString();
    },
    isTextEmpty() {
      return RichTextStore.empty(this.key) && !this.value;
    },
    isEmpty() {
      const hasDrawing = Object.keys(this[ZibFieldKeys.DRAWING] ?? {}).length > 0;
      if (this.type === ZibType.PORTAL || hasDrawing || !this.isTextEmpty()) return false;
      return this.numOfNonPowerupPropertyAndNonEmbeddedSearchChildren() === 0;
    },
    isSomewhatNew() {
      return !this.hasChildren() && !this.value && currentTimeMs() - (this.createdAt ?? 0) < SOMEWHAT_NEW_MS;
    },
    getType() {
      return this.type;
    },
    async setType(type, adjustBackCard = true) {
      if (type !== ZibType.DESCRIPTOR && (await this.getSlotThisRepresentsAsync())) {
        toasts().warning(translate("Properties must be a descriptor."));
        return;
      }
      const isOneSided = type === ZibType.DESCRIPTOR || type === ZibType.DEFAULT_TYPE;
      if (adjustBackCard && isOneSided && !this.value && !this.anyChildHasPowerup(BuiltInPowerupCode.MultiLineCard)) {
        await this.update({ [ZibFieldKeys.ENABLE_BACK_SR]: false });
      }
      await this.update({ [ZibFieldKeys.TYPE]: type });
    },
    getDirectFractionalIndex() {
      return this[ZibFieldKeys.PARENT_FRACTIONAL_INDEX] || FIRST_ORDER_KEY;
    },

    _getInfoFromTinyGraph() {
      const numberId = numberIdOrWarn(this, "_getInfoFromTinyGraph");
      return numberId && this.getTinyGraph()._debugOnlyFetchPresentInformationForZibFromCache(numberId);
    },
    _getAllRawLinksForZib() {
      const numberId = numberIdOrWarn(this, "_getAllRawLinksForZib");
      return numberId && this.getTinyGraph()._getAllRawLinksForZib(numberId);
    },
    tg() {
      return this._getInfoFromTinyGraph();
    },
    tgr() {
      return this._getAllRawLinksForZib();
    },
    getTinygraphObject() {
      const numberId = numberIdOrWarn(this, "getTinygraphObject");
      return numberId ? new TinyGraphNode(this.getTinyGraph(), numberId) : undefined;
    },
    async addDebugTooltip(entry) {
      const entries = this[ZibFieldKeys.DEBUG_TOOLTIP] ?? [];
      await this.update({ [ZibFieldKeys.DEBUG_TOOLTIP]: [...entries, entry] });
    },
    async addDebugText(...parts) {
      const text = this[ZibFieldKeys.DEBUG_TEXT] ?? "";
      await this.update({ [ZibFieldKeys.DEBUG_TEXT]: text + parts.join(" ") });
    },
  },
);

/** Writes fields of a Zib of the current knowledge base, if it is there. */
export async function updateZibById(zibId: string, changes: ChangeSet): Promise<void> {
  await getZibCollection(currentKnowledgeBaseId()).findOne(zibId)?.update(changes);
}

function firstReference(key: RichText | null | undefined): string | undefined {
  const first = key?.[0];
  return RichTextStore.isRichTextZibReferenceItem(first) ? first._id : undefined;
}

/** A child whose key refers to a slot of a plugin's powerup holds its parent's value of that slot. */
function holdsPluginSlot(zib: ZibObject): boolean {
  const slotId = firstReference(zib.key);
  const slot = slotId ? getZibCollection(zib.owner).findOne(slotId, { reactive: false }) : undefined;
  const isOfPlugin = !!slot?.[ZibFieldKeys.REPRESENTS_PLUGIN_POWERUP_SLOT];
  return isOfPlugin && !!slot.parentZib({ reactive: false })?.[ZibFieldKeys.REPRESENTS_POWERUP];
}
