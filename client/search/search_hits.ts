import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { RichText } from "#client/records/rich_text.ts";
import type { ZibType } from "#client/records/stored_codes.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { queryWords } from "./search_words.ts";

/** An offer to make a note of the query. */
export const NEW_ZIB_PLACEHOLDER_DUPE_1 = "newZib";
export const TOP_LEVEL_ZIB_PLACEHOLDER = "topLevelZib";
export const DAILY_DOCUMENT_PLACEHOLDER = "dailyDocument";

/** A found note, with all that a list shows of it: no note has to be loaded for that. */
export interface ZibHit {
  type: "zib";
  zibId: string;
  /** It was found by this further name, which is then its text. */
  aliasId?: string;
  text: string;
  valueText: string;
  /** What it stands in, the top note first. */
  path: readonly { zibId: string; text: string }[];
  zibType: ZibType;
  isDocument: boolean;
  isFolder: boolean;
  isTag: boolean;
  /** As the rows of tables have. */
  hasTag: boolean;
  /** What a row of a table has in one column. It is called like that column. */
  isFieldValue: boolean;
  /** A PDF or another file, with its notes. */
  isFile: boolean;
  /** It is private, or something above it is. */
  isPrivate: boolean;
  /** The smaller, the better. */
  cost: number;
}

export interface NewZibHit {
  type: typeof NEW_ZIB_PLACEHOLDER_DUPE_1;
  text: string;
}

export type SearchHit = ZibHit | NewZibHit;

/** The same with the note itself, for code that works on what it finds. */
export interface FullTextSearchHit {
  type: "zib" | typeof NEW_ZIB_PLACEHOLDER_DUPE_1;
  q?: ZibObject;
  a?: { aliasId: string; text: RichText } | null;
  cost?: number;
}

/** Lists show neither its text nor where it stands. */
export function isConcealed({ isPrivate }: ZibHit): boolean {
  return isPrivate && !FastSession.shouldDisplayPrivateZib.getNonReactive();
}

/** A note that was not searched for, as a list of hits shows it. */
export function hitOf(zib: ZibObject): ZibHit {
  return {
    type: "zib",
    zibId: zib._id,
    text: zib.getKeyAsString(),
    valueText: "",
    path: [],
    zibType: zib.type!,
    isDocument: zib.isTaggedAsDocument(),
    isFolder: zib.isFolder(),
    isTag: zib.numTypeChildrenZib() > 0,
    hasTag: zib.typeParentIds().length > 0,
    isFieldValue: zib.isSlotProperty() !== undefined,
    isFile: zib.hasPowerup(BuiltInPowerupCode.UploadedFile),
    isPrivate: zib.getHasAncestorWithPrivatePowerup(),
    cost: 0,
  };
}

/** Also in those above it. `typed` comes from `queryWords`. */
export function hasAllWords({ path, text, valueText }: ZibHit, typed: readonly string[]): boolean {
  const words = queryWords([text, valueText, ...path.map((above) => above.text)].join(" "));
  return typed.every((wanted) => words.some((word) => word.includes(wanted)));
}
