import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import type { LineText } from "../lines/needs.ts";
import { mergeDialogs, removalDialogs, toasts } from "../needs.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { isUnmergeableByTags } from "./known_duplicates.ts";

export interface MergeOptions {
  /** `false`: the survivor keeps its value; the first other one counts only if it has none. */
  askAboutValues?: boolean;
  allowMergingPowerups?: boolean;
  /** The survivor's text without those of the others, which it has taken in already. */
  textBefore?: LineText;
  /** The answers below the survivor are those of the others, and have come before. */
  hasTakenAnswers?: boolean;
}

/** What was found out, and asked, before the first write. */
export interface MergePlan {
  survivor: ZibObject;
  merged: ZibObject[];
  /** Whose value stays. */
  valueSource: ZibObject;
  allowMergingPowerups: boolean;
  textBefore?: LineText;
  hasTakenAnswers?: boolean;
}

/** Nothing when the merge makes no sense, which the user is told, or when the user gives it up. */
export async function planMerge(
  survivor: ZibObject,
  others: readonly ZibObject[],
  { askAboutValues = true, allowMergingPowerups = false, textBefore, hasTakenAnswers }: MergeOptions,
): Promise<MergePlan | undefined> {
  const existing = others.flatMap((zib) => zib.refind({ reactive: false }) ?? []);
  const distinct = [...new Set(existing)].filter((zib) => zib._id !== survivor._id);
  const merged = allowMergingPowerups ? distinct : distinct.filter((zib) => !zib.isPowerup());
  const refusal = await reasonToRefuse(survivor, distinct, merged, allowMergingPowerups);
  if (refusal) toasts().error(refusal);
  else if (merged.length < distinct.length) toasts().error(translate("You cannot merge a power-up bullet."));
  if (refusal || merged.length === 0 || !survivor.refind({ reactive: false })) return undefined;

  const withValues = [survivor, ...merged].filter((zib) => !RichTextStore.empty(zib.value));
  const differing = withValues.filter(
    (zib, i) => withValues.findIndex((other) => RichTextStore.equals(other.value, zib.value)) === i,
  );
  // Once they are gone, nobody finds the way to end it.
  const unshare = askAboutValues ? await removalDialogs().unsharingQuestion?.(merged) : undefined;
  const isChoice = askAboutValues && differing.length > 1;
  if (unshare || isChoice) {
    const chosen = isChoice ? await mergeDialogs().chooseValue(differing) : undefined;
    if (isChoice && !chosen) return undefined;
    if (unshare && !(await unshare())) return undefined;
    // Other windows have gone on while the user chose.
    const options = { askAboutValues: false, allowMergingPowerups, textBefore, hasTakenAnswers };
    const plan = await planMerge(survivor, merged, options);
    return plan && { ...plan, ...(chosen && { valueSource: chosen }) };
  }
  const valueSource = merged[0]![ZibFieldKeys.AUTO_IMPORT] ? survivor : (withValues[0] ?? survivor);
  return { survivor, merged, valueSource, allowMergingPowerups, textBefore, hasTakenAnswers };
}

export function childrenCannotMove(zib: ZibObject): string {
  const text = "“{{title}}” stays, because the bullets below it cannot be moved there.";
  return translate(text, { title: zib.getKeyAsString() });
}

async function reasonToRefuse(
  survivor: ZibObject,
  others: readonly ZibObject[],
  merged: readonly ZibObject[],
  allowMergingPowerups: boolean,
): Promise<string | undefined> {
  const all = [survivor, ...others];
  if (all.some((zib) => zib.isTableView())) return translate("Merging tables is not supported.");
  for (const zib of merged) {
    if (await survivor.isDescendantOfAsync(zib)) {
      return translate("Cannot merge a bullet with one of its descendants");
    }
    const cannotMove = (child: ZibObject) => survivor.isPortal() || (child.isPowerup() && !allowMergingPowerups);
    if ((await zib.childrenZibAsync()).some(cannotMove)) return childrenCannotMove(zib);
  }
  if (allowMergingPowerups) return undefined;
  if (survivor.isPowerup() || (merged.length === 0 && others.length > 0)) {
    return translate("You cannot merge a power-up bullet.");
  }
  await Promise.all(all.map((zib) => zib.typeParentZibAsync()));
  return all.some(isUnmergeableByTags)
    ? translate("You cannot merge this bullet because of its power-up tags.")
    : undefined;
}
