import { isBuiltInPowerupCode, powerupOnlyProgrammaticTagging } from "#client/model/powerups/registry.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { ZibType } from "#client/records/stored_codes.ts";

/**
 * What search knows of a note, or of one of its aliases, without loading it. Texts are in the form of
 * `normalizeSearchQuery`, so that " pho" stands wherever a word begins with "pho".
 */
export interface ZibSearchInfo {
  ZIB_ID: string;
  /** The alias that this entry stands for; its text takes the place of the key. */
  ALIAS_ID?: string;
  TYPE: ZibType;
  /** Absent at the top level. */
  PARENT?: string;
  /** The powerup that the Zib stands for. */
  POWERUP_CODE?: string;
  IS_DOCUMENT: boolean;
  IS_FOLDER: boolean;
  IS_WEBSITE: boolean;
  IS_WEBSITE_LINK: boolean;
  IS_IN_TEMPLATE: boolean;
  /** No outline shows it: a hit on it is reported as its parent. */
  IS_NOT_VISIBLE_TO_USER: boolean;
  /** 0 at the top level. */
  ZIB_DEPTH: number;
  CREATED_AT: number;

  RAW_KEY_TEXT: string;
  KEY_NOT_REF_TEXT: string;
  /** What references in the key say. */
  KEY_REF_TEXT: string;
  VALUE_NOT_REF_TEXT: string;
  VALUE_REF_TEXT: string;
  /** From the top down, so that the texts of all notes below one begin alike. */
  ancestor_not_ref_text: string;
  ancestor_ref_text: string;
  SEARCH_ALIASES_AS_STRING: string;

  TEXT_COST: number;
  VALUE_TEXT_COST: number;
  EXTRA_INFO_COST: number;
  EMPTY_KEY_NOT_REF: boolean;
  /** How many Zibs refer to it, and how many are tagged with it. */
  NUM_REFERENCES: number;
  NUM_TYPE_CHILDREN_LAZY_CACHE: number;
  /** How often it was chosen, and when last. */
  REC_FREQ_COUNTER: number;
  REC_FREQ_TIME: number;

  /** As they are stored; `shownText` makes them readable. */
  shown: ShownTexts;
}

/**
 * Whether a note stands for one of the program's own powerups, such as "Website". As a tag or in a text it says nothing, and people mean
 * something of their own by its name. Who has tagged notes with one all the same keeps it.
 */
export const isKindOfProgram = (powerupCode: string | null | undefined, numTagged: number): boolean =>
  isBuiltInPowerupCode(powerupCode) &&
  powerupCode !== BuiltInPowerupCode.MCAT &&
  (numTagged === 0 || !!powerupOnlyProgrammaticTagging(powerupCode));

export interface ShownTexts {
  key: string;
  value: string;
  /** The names of the ancestors, the top one first. */
  path: readonly { zibId: string; text: string }[];
}
