/*
 * Adds to every Zib the methods that tell which powerups it has, what their slots hold and what it
 * represents itself. Built-in powerups are read from flags on the Zib, others from the codes of
 * its tags. Slot reads split in the same way: a slot that the plugin host calls visible to the
 * user is read from a child Zib, any other from the Zib's own slot field. The typed getters for
 * numbers, JSON and booleans all build on the plain text, and the reference getters on the rich
 * text. Questions about ancestors and children go to the graph, and field reads register
 * dependencies so that a reader can run again.
 */
import {
  BuiltInPowerupCode,
  type PowerupOptions,
  PowerupSlotCodes,
  type PowerupSlotDefinition,
} from "#client/records/builtin_powerups.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { pluginHost } from "../needs.ts";
import { richTextToString } from "../rich_text/plain_text.ts";
import { getZibIdsFromRichText } from "../rich_text/zib_references.ts";
import { askGraph, dependOnFields, getZibCollection } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";
import {
  getPowerupDefinition,
  isBuiltInPowerupCode,
  type PowerupDefinition,
  powerupHideTagByDefault,
  powerupNamesByCode,
  powerupSlotDefinitions,
  powerupSlotKey,
  powerupSlotStoreKey,
} from "./registry.ts";

/**
 * Which powerups a Zib has and what their slots hold. A built-in one stands in a field of the Zib itself; any other, such
 * as a plugin's, is applied by tagging the Zib with the Zib that represents the powerup.
 */
export interface PowerupReading {
  hasPowerup(code: string): boolean;
  hasImagePowerup(): Promise<boolean>;
  /** Whether the Zib or one above it has a powerup that reaches down. */
  hasRecursivePowerup(code: string): boolean;
  /**
   * Counts a tag's powerup even if no name is registered for its code, because the list of names
   * falls back to the code.
   */
  hasAnyPowerups(): boolean;
  /** The built-in ones. */
  getAppliedPowerupCodes(): string[];
  getAppliedPowerupReadableNames(): string[];
  getDirectlyHasPrivatePowerup(): boolean;
  /** Whether it is private by itself, by what it stands in, or as the value of a private property. */
  getHasAncestorWithPrivatePowerup(): boolean;

  /** The plain text in the slot. */
  getPowerupProperty(code: string, slotCode: string): string | undefined;
  /**
   * Undefined for a slot that was never written or was cleared, but an empty array for one that
   * was set to an empty value on purpose. Callers that test for a value must keep the two apart.
   */
  getPowerupPropertyAsRichText(code: string, slotCode: string): RichText | undefined;
  /**
   * Undefined for a missing or empty text. Otherwise it follows `parseFloat`: "12px" gives 12, "0"
   * gives 0 and "abc" gives NaN.
   */
  getPowerupPropertyNumber(code: string, slotCode: string): number | undefined;
  /** Null for an unreadable text too. */
  getPowerupPropertyJSON(code: string, slotCode: string): any;
  /** Only the text "true" counts. */
  getPowerupPropertyBoolean(code: string, slotCode: string): boolean;
  getPowerupPropertyReferencedZibIds(code: string, slotCode: string): string[];
  /**
   * The first reference in the slot's value, or undefined if it has none.
   */
  getPowerupPropertyReferencedZibId(code: string, slotCode: string): string | undefined;
  /** These wake the reader when any slot of the Zib changes. */
  getPowerupPropertyAsyncReactive(code: string, slotCode: string): string | undefined;
  getPowerupPropertyBooleanAsyncReactive(code: string, slotCode: string): boolean;

  /** Whether the Zib stands for a powerup, or for a part of one in the older form. */
  isPowerup(): boolean;
  isBuiltInPowerup(): boolean;
  representsPowerup(code: string): boolean;
  isPowerupHiddenInEditor(): boolean;

  defaultPowerupName(): string | undefined;
  /** Null when the Zib stands for no powerup. */
  getPowerupInfo(): PowerupDefinition | PowerupOptions | null | undefined;
  /** The slot that this Zib stands for in the older form. */
  getPowerupPropertyInfo(): PowerupSlotDefinition | null | undefined;
  getDocumentStatusThisRepresents(): string | undefined;

  /** The Zibs that the values of the slots name. */
  zibsBeingReferencedInPowerupSlotsAsync(): Promise<ZibObject[]>;
  /** The Zibs whose slots name this one. */
  powerupSlotReferenceZibsAsync(): Promise<ZibObject[]>;

  anyChildHasPowerup(code: string): boolean;
  numNonPowerupPropertyChildren(): number;
  numOfNonPowerupPropertyAndNonEmbeddedSearchChildren(): number;
  numOfNonPowerupPropertyAndNonEmbeddedSearchAndNonDrawingItemsChildren(): number;
  anyNonPowerupPropertyAndNonEmbeddedSearchChildren(): boolean;
  anyNonPowerupPropertyAndNonEmbeddedSearchAndNonDrawingItemsChildren(): boolean;
  anyChildrenThatArePowerupProperties(): boolean;
  childrenZibAsyncThatArePowerupProperties(): Promise<ZibObject[]>;
}

/**
 * Merges the signatures into the ZibObject type, so that callers see the methods which
 * `defineZibMethods` supplies below.
 */
declare module "../zib/zib_object.ts" {
  interface ZibObject extends PowerupReading {}
}

const {
  APPLIED_POWERUPS,
  DEPRECATED_REPRESENTS_POWERUP_SLOT,
  POWERUP_SLOTS,
  REPRESENTS_PLUGIN_POWERUP_SLOT,
  REPRESENTS_POWERUP,
} = ZibFieldKeys;

defineZibMethods<PowerupReading>(
  {},
  {
    hasPowerup(code) {
      dependOnFields(this, APPLIED_POWERUPS);
      // A built-in powerup that was taken off keeps its entry with `v` false, so the flag must be
      // read and not just the presence of the key. The tags are not consulted for a built-in code.
      return isBuiltInPowerupCode(code) ? !!this[APPLIED_POWERUPS]?.[code]?.v : codesOfTags(this).includes(code);
    },
    async hasImagePowerup() {
      return this.hasPowerup(BuiltInPowerupCode.Image);
    },
    hasRecursivePowerup(code) {
      if (this.hasPowerup(code)) return true;
      // The result is dropped on purpose: inside a running computation, this call lets the reader
      // depend on the powerups and parents of the ancestors. The answer itself comes from the
      // graph below.
      if (Tracker.active)
        this.getAncestorsAsyncReactive({ fields: { [APPLIED_POWERUPS]: 1, [ZibFieldKeys.PARENT]: 1 } });
      return askGraph(this, false, (graph, id) => graph.anyAncestorHasPowerup(id, code));
    },
    hasAnyPowerups() {
      return this.getAppliedPowerupReadableNames().length > 0;
    },
    getAppliedPowerupCodes() {
      dependOnFields(this, APPLIED_POWERUPS);
      const applied = this[APPLIED_POWERUPS] ?? {};
      // With `{ t: { v: false }, g: { v: true } }` this gives `["g"]`.
      return Object.keys(applied).filter((code) => applied[code]?.v);
    },
    getAppliedPowerupReadableNames() {
      // A tag with a built-in code is left out, since such a powerup counts only through the field
      // on the Zib. This keeps the list in line with `hasPowerup`.
      const ofTags = codesOfTags(this).filter((code) => !isBuiltInPowerupCode(code));
      // Duplicates are removed by code, before the names are looked up, so two powerups that share
      // a name are both listed.
      return [...new Set([...this.getAppliedPowerupCodes(), ...ofTags])].map(
        (code) => powerupNamesByCode.get(code) ?? code,
      );
    },
    getDirectlyHasPrivatePowerup() {
      return this.hasPowerup(BuiltInPowerupCode.SuperPrivate);
    },
    getHasAncestorWithPrivatePowerup() {
      // The flag on the Zib or an ancestor is tried first. The graph is asked about private
      // properties only if there is none.
      if (this.hasRecursivePowerup(BuiltInPowerupCode.SuperPrivate)) return true;
      return askGraph(this, false, (graph, id) => graph.isInPrivateProperty(id));
    },

    getPowerupProperty(code, slotCode) {
      // The text was stored beside the rich text when the slot was written and can differ from it.
      // A slot written by `setPowerupPropertyAsId` gives an empty string here although its rich
      // text holds a reference.
      if (!pluginHost().isUserVisibleSlot(code, slotCode)) return slotValue(this, code, slotCode)?.s;
      // A visible slot has no stored plain text, so the text is made from the child's value at
      // each read.
      const value = this.getPowerupPropertyAsRichText(code, slotCode);
      return value && richTextToString(value, { knowledgeBaseId: this.owner });
    },
    getPowerupPropertyAsRichText(code, slotCode) {
      // A cleared slot is stored as an empty object, whose `v` is missing, so it reads as
      // undefined.
      if (!pluginHost().isUserVisibleSlot(code, slotCode)) return slotValue(this, code, slotCode)?.v ?? undefined;
      const slotKey = powerupSlotKey(code, slotCode);
      // A child holds the value if the slot it represents carries the key made of both codes.
      // Comparing the slot code alone would mix up two powerups that use the same slot code.
      const isValue = (child: ZibObject) => child.getSlotThisRepresents()?.[REPRESENTS_PLUGIN_POWERUP_SLOT] === slotKey;
      return this.childrenZibLazy().find(isValue)?.value ?? undefined;
    },
    getPowerupPropertyNumber(code, slotCode) {
      const text = this.getPowerupProperty(code, slotCode);
      return text ? Number.parseFloat(text) : undefined;
    },
    getPowerupPropertyJSON(code, slotCode) {
      try {
        // A missing slot is parsed as the text "null" and so gives null without an exception. An
        // empty text does throw and reaches the same answer through the catch.
        return JSON.parse(this.getPowerupProperty(code, slotCode) ?? "null");
      } catch {
        return null;
      }
    },
    getPowerupPropertyBoolean(code, slotCode) {
      return this.getPowerupProperty(code, slotCode) === "true";
    },
    getPowerupPropertyReferencedZibIds(code, slotCode) {
      return getZibIdsFromRichText(this.getPowerupPropertyAsRichText(code, slotCode));
    },
    getPowerupPropertyReferencedZibId(code, slotCode) {
      return this.getPowerupPropertyReferencedZibIds(code, slotCode)[0];
    },
    getPowerupPropertyAsyncReactive(code, slotCode) {
      // For a visible slot, `getPowerupProperty` reads a child and never touches this field. The
      // dependency is therefore registered here for both kinds of slot.
      dependOnFields(this, POWERUP_SLOTS);
      return this.getPowerupProperty(code, slotCode);
    },
    getPowerupPropertyBooleanAsyncReactive(code, slotCode) {
      return this.getPowerupPropertyAsyncReactive(code, slotCode) === "true";
    },

    isPowerup() {
      return !!(
        this[REPRESENTS_POWERUP] ||
        this[ZibFieldKeys.DEPRECATED_REPRESENTS_POWERUP_ENUM] ||
        this[DEPRECATED_REPRESENTS_POWERUP_SLOT]
      );
    },
    isBuiltInPowerup() {
      return isBuiltInPowerupCode(this[REPRESENTS_POWERUP]);
    },
    representsPowerup(code) {
      return this[REPRESENTS_POWERUP] === code;
    },
    isPowerupHiddenInEditor() {
      const code = this[REPRESENTS_POWERUP];
      return !!code && !!powerupHideTagByDefault(code);
    },

    defaultPowerupName() {
      const code = this[REPRESENTS_POWERUP];
      // The registered name of the powerup comes first. A Zib that stands for a slot in the older
      // form falls back to the name of that slot.
      return (code && powerupNamesByCode.get(code)) || slotNamedBy(this[DEPRECATED_REPRESENTS_POWERUP_SLOT])?.name;
    },
    getPowerupInfo() {
      const code = this[REPRESENTS_POWERUP];
      // Null means that the Zib represents no powerup. A code without a definition gives what the
      // registry answers, so callers must handle both cases.
      return code ? getPowerupDefinition(code) : null;
    },
    getPowerupPropertyInfo() {
      const slotKey =
        this[DEPRECATED_REPRESENTS_POWERUP_SLOT] || this[ZibFieldKeys.DEPRECATED_REPRESENTS_POWERUP_PROPERTY];
      // Null if no key is recorded on the Zib, undefined if there is a key but no slot is defined
      // for it.
      return slotKey ? slotNamedBy(slotKey) : null;
    },
    getDocumentStatusThisRepresents() {
      const represented = this[ZibFieldKeys.DEPRECATED_REPRESENTS_POWERUP_ENUM] ?? "";
      const end = represented.lastIndexOf(".");
      // The text is split at its last dot. If the part before it is the key of the document's
      // status slot, the part after it is the status: that key followed by ".Finished" gives
      // "Finished". The values of other slots give undefined.
      return represented.slice(0, end) === DOCUMENT_STATUS ? represented.slice(end + 1) : undefined;
    },

    zibsBeingReferencedInPowerupSlotsAsync() {
      // Covers the values in the Zib's own slot field. Values of visible slots live in children
      // and are not searched here.
      const values = Object.values(this[POWERUP_SLOTS] ?? {});
      // The first `v` is the stored slot, the second its rich text. A cleared slot has no second
      // one. The set keeps a Zib that several slots name from being asked for twice.
      const ids = new Set(values.flatMap((entry) => getZibIdsFromRichText(entry?.v?.v)));
      return getZibCollection(this.owner).findManyAsync([...ids]);
    },
    async powerupSlotReferenceZibsAsync() {
      const graph = await this.getTinyGraphAsync();
      const numberId = this[X_NUMBER_ID];
      // The graph knows Zibs by their number id, so a Zib that has none yet gets an empty list
      // without a query.
      const zibs = numberId ? await graph.getBackSlotReferencesAsync(numberId) : [];
      return getZibCollection(this.owner).findManyFromNumberIdsAsync(zibs);
    },

    anyChildHasPowerup(code) {
      return askGraph(this, false, (graph, id) => graph.anyChildHasPowerup(id, code));
    },
    numNonPowerupPropertyChildren() {
      return askGraph(this, 0, (graph, id) => graph.numNonPowerupPropertyChildren(id));
    },
    numOfNonPowerupPropertyAndNonEmbeddedSearchChildren() {
      return askGraph(this, 0, (graph, id) => graph.numOfNonPowerupPropertyAndNonEmbeddedSearchChildren(id));
    },
    numOfNonPowerupPropertyAndNonEmbeddedSearchAndNonDrawingItemsChildren() {
      return askGraph(this, 0, (graph, id) =>
        graph.numOfNonPowerupPropertyAndNonEmbeddedSearchAndNonDrawingItemsChildren(id),
      );
    },
    anyNonPowerupPropertyAndNonEmbeddedSearchChildren() {
      return this.numOfNonPowerupPropertyAndNonEmbeddedSearchChildren() > 0;
    },
    anyNonPowerupPropertyAndNonEmbeddedSearchAndNonDrawingItemsChildren() {
      return this.numOfNonPowerupPropertyAndNonEmbeddedSearchAndNonDrawingItemsChildren() > 0;
    },
    anyChildrenThatArePowerupProperties() {
      return askGraph(this, false, (graph, id) => graph.anyChildrenThatArePowerupProperties(id));
    },
    async childrenZibAsyncThatArePowerupProperties() {
      // The graph is awaited first because `askGraph` is called synchronously on the next line and
      // cannot wait for it.
      await this.getTinyGraphAsync();
      const numberIds = askGraph(this, [], (graph, id) => graph.childrenPowerupPropertyNumberIds(id));
      return getZibCollection(this.owner).findManyFromNumberIdsAsync(numberIds);
    },
  },
);

/** The Zib that a property of the older form belongs to. Any other Zib itself. */
export function getPowerupPropertyZib(zib: ZibObject): ZibObject {
  // Falls back to the Zib itself also when the property's parent is not found, so the caller gets
  // a Zib in each case.
  return (zib[ZibFieldKeys.DEPRECATED_REPRESENTS_POWERUP_PROPERTY] && zib.parentZib()) || zib;
}

/**
 * Stands below the methods that use it, which works because they read it when they are called,
 * after the module has been evaluated. Do not read it while the methods are being defined.
 */
const DOCUMENT_STATUS = powerupSlotKey(BuiltInPowerupCode.Document, PowerupSlotCodes.Document.Status);
const slotNamedBy = (slotKey: string | null | undefined) => powerupSlotDefinitions.get(slotKey ?? "");

/**
 * Answers the stored pair, with the rich text in `v` and the plain text in `s`. The dependency is
 * registered before the read, so a reader also wakes when a slot that is still missing gets a
 * value.
 */
function slotValue(zib: ZibObject, code: string, slotCode: string) {
  dependOnFields(zib, POWERUP_SLOTS);
  return zib[POWERUP_SLOTS]?.[powerupSlotStoreKey(code, slotCode)]?.v;
}

/** The powerups that the Zib's tags stand for. */
function codesOfTags(zib: ZibObject): string[] {
  // The code is requested as a field because the answer is built from it. Tags that represent no
  // powerup add an empty array, which `flatMap` drops.
  const tags = zib.typeParentZibAsyncReactive({ fields: { [REPRESENTS_POWERUP]: 1 } });
  return tags.flatMap((tag) => tag[REPRESENTS_POWERUP] || []);
}
