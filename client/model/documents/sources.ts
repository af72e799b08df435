import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { type SourceKind, sourceKinds } from "#client/records/source_kinds.ts";
import { LazyCacheFields } from "#client/records/zib_fields.ts";
import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { translate } from "#client/runtime/translate.ts";
import { setZibsInSlot, type ZibList } from "../powerups/zibs_in_slot.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { askGraph, dependOnFields, getZibCollection } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

/** What a document was written from: files, videos, links, recordings and other documents. */
export interface Sources {
  getSources(): ZibObject[];
  getSourcesAsync(): Promise<ZibObject[]>;
  getSourcesRichText(): RichText;
  /** Each source stands in the list once. An emptied list goes altogether, unless `keepEmpty`. */
  setSources(next: ZibList | ((current: ZibObject[]) => ZibList), keepEmpty?: boolean): Promise<ZibList>;
  addSource(source: ZibObject): Promise<void>;

  documentsThisIsASourceOf(): ZibObject[];
  documentsThisIsASourceOfAsync(): Promise<ZibObject[]>;
  documentsWithSourceAsync(): Promise<ZibObject[]>;
  documentsThisIsASourceOfAsyncReactive(): ZibObject[];

  /** Whether there is something to read, watch or hear. */
  isLearningSourceFile(): boolean;
  getLearningSourceFileName(): string | undefined;
}

/** There is something new to read, or words for what could only be heard: features may look into it. */
export const sourceAdded = new EventHub<{
  source: ZibObject;
  /** Where it is known. */
  text?: string;
  /** One source can have several texts. */
  sourceKey?: string;
  recordedAt?: Date;
}>("sourceAdded");

declare module "../zib/zib_object.ts" {
  interface ZibObject extends Sources {}
}

const { AIPracticeExam, AudioRecording, Deck, SavedStudyDeck, Sources: SourceList } = BuiltInPowerupCode;
const { VALUE_REFERENCES_LAZY_CACHE } = LazyCacheFields;

/** Of the kinds that a note is, the first in the order of these values counts. */
export function ofSourceKind<Values extends Readonly<Record<SourceKind, unknown>>>(
  zib: ZibObject,
  values: Values,
): Values[SourceKind] | undefined {
  const kinds = Object.keys(values) as SourceKind[];
  const found = kinds.find((kind) => zib.hasPowerup(sourceKinds[kind].powerup));
  return found && values[found];
}

/**
 * Whether no notes belong there, though it names its sources: a quiz shows its questions and no lines, an exam stays as an empty deck
 * when it is over, and a homework that was found in a file is deleted when it is done.
 */
export const takesNoNotes = (document: ZibObject): boolean =>
  (document.getIsTodo() && !document.isTaggedAsDocument()) ||
  document.hasPowerup(AIPracticeExam) ||
  document.isExamCollectionOfDocuments() ||
  (document.hasPowerup(Deck) && document.childrenZibNumberIds().length === 0);

defineZibMethods<Sources>(
  { write: ["setSources", "addSource"] },
  {
    getSources() {
      return getZibCollection(this.owner).findManyAsyncReactive(sourceIds(this));
    },
    getSourcesAsync() {
      return getZibCollection(this.owner).findManyAsync(sourceIds(this));
    },
    getSourcesRichText() {
      const value = this.getPowerupPropertyAsRichText(SourceList, PowerupSlotCodes.Sources.Sources) ?? [];
      return value.filter(RichTextStore.isRichTextZibReferenceItem);
    },
    setSources(next, keepEmpty) {
      return setZibsInSlot(this, SourceList, PowerupSlotCodes.Sources.Sources, next, keepEmpty);
    },
    async addSource(source) {
      await this.setSources((current) => [...current, source]);
    },

    documentsThisIsASourceOf() {
      dependOnFields(this, VALUE_REFERENCES_LAZY_CACHE);
      const ids = askGraph(this, [], (graph, id) => graph.documentsThisIsASourceOf(id));
      return getZibCollection(this.owner).findManyAsyncReactive(ids);
    },
    async documentsThisIsASourceOfAsync() {
      await this.getTinyGraphAsync();
      const ids = await askGraph(this, Promise.resolve([] as string[]), (graph, id) =>
        graph.documentsThisIsASourceOfAsync(id),
      );
      return getZibCollection(this.owner).findManyAsync(ids);
    },
    documentsWithSourceAsync() {
      return this.documentsThisIsASourceOfAsync();
    },
    documentsThisIsASourceOfAsyncReactive() {
      void this.documentsThisIsASourceOfAsync();
      return this.documentsThisIsASourceOf();
    },

    isLearningSourceFile() {
      return ofSourceKind(this, sourceKinds) !== undefined;
    },
    getLearningSourceFileName() {
      const name =
        ofSourceKind(this, sourceKinds)?.name ?? (this.hasPowerup(SavedStudyDeck) ? "Study Deck" : undefined);
      return name && translate(name, undefined, "8d699ae6");
    },
  },
);

const sourceIds = (zib: ZibObject) => [...new Set(RichTextStore.getZibIdsFromRichText(zib.getSourcesRichText()))];

/** The Zib itself if it is a recording, else the first of its sources that is one. Reactive. */
export function audioRecordingSourceOf(zib: ZibObject | undefined): ZibObject | undefined {
  return zib && [zib, ...zib.getSources()].find((each) => each.hasPowerup(AudioRecording));
}
