/*
 * Rewrites texts and slot values of stored Zibs: clozes move onto formulas, tabs in code become
 * spaces, icons lose the application's address, and cloze hints move from a powerup's slot into
 * the text. The steps walk over the Zibs concerned and update them one by one, except the check
 * for Chinese text, which only gathers a flag. The two steps for hints depend on their order:
 * migrateClozeHintsPlugin finds its Zibs and their hints through the powerup that
 * removeClozeHintsPowerup takes off.
 */
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { type RichText, RichTextElementKind, RichTextMark } from "#client/records/rich_text.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { webAppBaseUrl } from "#libs/shared/env.ts";
import { findExistingZibForPowerup } from "../powerups/powerup_zibs.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { findZibWithKey } from "../zib/zib_by_key.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { forEachZib, forEachZibWithPowerup, inBatches } from "./stored_documents.ts";
import type { UpgradeAction, UpgradeContext } from "./upgrade_step.ts";

/** What is written in lines. */

const { KEY, VALUE } = ZibFieldKeys;
const { CLOZE, CLOZE_HINT } = RichTextMark;
const { Code, Document } = BuiltInPowerupCode;

/** A formula in a cloze was followed by a blank that carried the cloze for it. */
export const fixLatexWithClozesAfter: UpgradeAction = (context) =>
  forEachZib(context, "fixLatexWithClozesAfter", async (zib) => {
    const key = zib.key ?? [];
    const repaired = withClozesOnLatex(key);
    // Each repair puts one item in place of two, so an equal length means that nothing was
    // changed.
    if (repaired.length === key.length) return;
    // A backup from an earlier run wins over the present key, which may already be a repaired one.
    await zib.update({ [KEY]: repaired, keyLatexMigrationBackup: (zib as ZibDocument).keyLatexMigrationBackup ?? key });
  });

/**
 * Works on a copy, so the caller can still compare with the old key and back it up. A formula
 * followed by " " with cloze "a" becomes one formula with cloze "a", and the blank is gone.
 */
function withClozesOnLatex(key: RichText): RichText {
  const repaired = [...key];
  for (let i = 0; i < repaired.length; i++) {
    const item = repaired[i];
    const next = repaired[i + 1];
    if (typeof item !== "object" || item.i !== RichTextElementKind.LATEX) continue;
    const clozeId = RichTextStore.isRichTextTextItem(next) && !next.text.trim() ? next[CLOZE] : undefined;
    // A formula that already has another cloze keeps it, and the blank stays too.
    if (!clozeId || (item[CLOZE] && item[CLOZE] !== clozeId)) continue;
    repaired.splice(i, 2, { ...item, [CLOZE]: clozeId });
  }
  return repaired;
}

/**
 * Only plain strings are changed; items that are objects pass through as they are. "a\tb" becomes
 * "a", four spaces and "b", whatever the column.
 */
export const codeBlockMigration: UpgradeAction = (context) =>
  forEachZibWithPowerup(context, "codeBlockMigration", Code, (zib) =>
    zib.update({
      [KEY]: (zib.key ?? []).map((item) => (typeof item === "string" ? item.replaceAll("\t", "    ") : item)),
    }),
  );

/** Icons of the application itself are named without its address, which can change. */
export const keepPathnamesOnlyForCustomDocumentIconURLs: UpgradeAction = async (context) => {
  if (!webAppBaseUrl) return;
  const { BulletIcon } = PowerupSlotCodes.Document;
  await forEachZibWithPowerup(context, "keepPathnamesOnlyForCustomDocumentIconURLs", Document, async (zib) => {
    const icon = zib.getPowerupProperty(Document, BulletIcon);
    if (!icon?.includes(webAppBaseUrl)) return;
    await zib.setPowerupPropertyAsEnum(Document, BulletIcon, icon.replace(webAppBaseUrl, ""));
  });
};

/** Such texts need another way to be cut into words for the search. */
export const checkForChineseText: UpgradeAction = async (context) => {
  // One flag for the whole walk. Once it is true, the remaining documents are no longer turned
  // into strings.
  let isFound = false;
  await forEachZibWithPowerup(context, "checkForChineseText", Document, async (zib) => {
    isFound ||= /\p{Script=Han}/u.test(RichTextStore.toString(zib.getText(), { knowledgeBaseId: zib.owner }));
  });
  // Set only when something was found, so a run without a find never resets the setting. Han
  // characters in Japanese texts count as well.
  if (isFound) await UserDataStore.foundLocalChineseText.set(true, { owner: context.knowledgeBaseId });
};

const HINTS_POWERUP = "closeHints";

/** Hints for clozes were once kept by a plugin, as a record from cloze to hint. Only the first one of a line is taken over. */
export const migrateClozeHintsPlugin = async (context: UpgradeContext, force = false): Promise<void> => {
  const plugins = (await UserDataStore.installedPlugins.currentlyInstalled.getFromDb()) || {};
  if (!force && !plugins.cloze_hints?.v) return;
  const { knowledgeBaseId } = context;
  // The powerup is looked up by its code first, and by its name only if that finds nothing.
  const powerupZib =
    (await findExistingZibForPowerup(HINTS_POWERUP, knowledgeBaseId)) ??
    (await findZibWithKey(["Cloze Hint"], undefined, knowledgeBaseId));
  const ids = (await powerupZib?.typeChildrenZibIdsAsync()) ?? [];
  await inBatches(getZibCollection(knowledgeBaseId), "migrateClozeHintsPlugin", ids, (zibs) =>
    Promise.all(zibs.map(takeOverHint)),
  );
};

export const removeClozeHintsPowerup: UpgradeAction = async ({ knowledgeBaseId }) => {
  const powerupZib = await findExistingZibForPowerup(HINTS_POWERUP, knowledgeBaseId);
  for (const zib of (await powerupZib?.typeChildrenZibAsync()) ?? []) await zib.removePowerupByCode(HINTS_POWERUP);
};

async function takeOverHint(zib: ZibObject): Promise<void> {
  const hints = zib.getPowerupPropertyJSON(HINTS_POWERUP, "hints") as Record<string, string> | null;
  // A hint in either field means that this Zib is done, which keeps a second run from inserting
  // the hint again.
  const hasHint = [...(zib.key ?? []), ...(zib.value ?? [])].some(
    (item) => typeof item === "object" && CLOZE_HINT in item,
  );
  if (!hints || hasHint) return;
  for (const [clozeId, hint] of Object.entries(hints)) {
    const key = withHint(zib.key, clozeId, hint);
    // The value is searched only if the key lacks the cloze, so one update changes one of the two
    // fields.
    const value = key ? undefined : withHint(zib.value, clozeId, hint);
    if (!key && !value) continue;
    await zib.update({
      ...(key ? { [KEY]: key } : { [VALUE]: value }),
      backupKey: zib.key,
      backupValue: zib.value,
    });
    if (hint) return;
  }
}

/**
 * Gives undefined if no item has the cloze, which sends the caller on to the next place. With the
 * cloze on item 1 of three, the hint is inserted at index 2, right behind it. The given text stays
 * unchanged, since the caller stores it as the backup.
 */
function withHint(text: RichText | null | undefined, clozeId: string, hint: string): RichText | undefined {
  const at = text?.findIndex((item) => typeof item === "object" && CLOZE in item && item[CLOZE] === clozeId) ?? -1;
  if (!text || at < 0) return undefined;
  const element = { i: RichTextElementKind.TEXT, text: hint, ...(hint && { [CLOZE_HINT]: true as const }) };
  return text.toSpliced(at + 1, 0, element);
}
