/*
 * Yes-or-no tests that look only at a Zib's kind, never at its place, children or cards. Zibs of
 * one kind therefore share the answer, and callers can test each kind once and look the result up
 * by kind. The narrower tests build on the broader ones.
 */
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { sourceKinds } from "#client/records/source_kinds.ts";
import { EmbeddedSearchKind, PortalType, SearchPortalViewType, ZibType } from "#client/records/stored_codes.ts";
import { type KindTest, type ZibKind, ZibMark } from "../core/zib_kinds.ts";
import { KeptSlot } from "../zib_document.ts";

/** Questions about one Zib that its kind answers. */

export const hasMark = (kind: ZibKind, mark: number) => (kind.marks & mark) !== 0;
/**
 * Takes a single code, whereas `hasMark` accepts several marks joined and is true if one of them
 * is set.
 */
export const hasPowerup = (kind: ZibKind, code: string) => kind.powerups.includes(code);

export const isDocument: KindTest = (kind) => hasPowerup(kind, BuiltInPowerupCode.Document);
/**
 * The slot holds text: a missing value or anything but exactly "true" counts as no. Documents that
 * are folders merely through their children are not found here.
 */
export const isExplicitFolder: KindTest = (kind) => kind.slotValues[KeptSlot.DOCUMENT_IS_FOLDER] === "true";
export const isDeck: KindTest = (kind) => hasPowerup(kind, BuiltInPowerupCode.Deck);
export const isSlot: KindTest = (kind) => hasPowerup(kind, BuiltInPowerupCode.Slot);
export const isTemplate: KindTest = (kind) => hasPowerup(kind, BuiltInPowerupCode.TagTemplate);
export const isPrivate: KindTest = (kind) => hasPowerup(kind, BuiltInPowerupCode.SuperPrivate);
export const isUsedAsTag: KindTest = (kind) => hasPowerup(kind, BuiltInPowerupCode.UsedAsTag);

/** The application makes them, some with notes below: the days stand under that of the daily document. */
export const isPowerup: KindTest = (kind) => kind.representsPowerup !== "";

export const isPortal: KindTest = (kind) => kind.type === ZibType.PORTAL;
export const isSearchPortal: KindTest = (kind) => isPortal(kind) && kind.portalType === PortalType.SEARCH_PORTAL;
/**
 * The view type counts only on a portal, but the portal need not be a search portal.
 */
export const isTable: KindTest = (kind) => isPortal(kind) && kind.viewType === SearchPortalViewType.TABLE;
/** Lists what a search found, so that a Zib in it does not live there. */
export const showsSearchResults: KindTest = (kind) => isSearchPortal(kind) || hasMark(kind, ZibMark.TRANSIENT_PORTAL);
/**
 * 0 stands for no embedded search.
 */
export const isEmbeddedSearch: KindTest = (kind) => kind.embeddedSearch !== 0;
export const isTagList: KindTest = (kind) => kind.embeddedSearch === EmbeddedSearchKind.TYPE_CHILD;

/**
 * Gathered once when the module loads, so the test needn't walk `sourceKinds` for each kind.
 */
const learningSources: readonly string[] = Object.values(sourceKinds).map(({ powerup }) => powerup);
/**
 * One matching powerup is enough; a kind without powerups is no source.
 */
export const isLearningSource: KindTest = (kind) => kind.powerups.some((code) => learningSources.includes(code));
