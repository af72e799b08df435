import { SearchPortalViewType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { mergeDialogs, toasts } from "../needs.ts";
import { isBuiltInPowerupCode, powerupDontAllowMergingInstances } from "../powerups/registry.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import type { ZibObject } from "../zib/zib_object.ts";

export interface MergeOptions {
  /** `false`: the survivor keeps its value; the first other one counts only if it has none. */
  askAboutValues?: boolean;
  allowMergingPowerups?: boolean;
}

/** What was found out, and asked, before the first write. */
export interface MergePlan {
  survivor: ZibObject;
  merged: ZibObject[];
  /** Whose value stays. */
  valueSource: ZibObject;
  allowMergingPowerups: boolean;
}

/** Nothing when the merge makes no sense, which the user is told, or when the user gives it up. */
export async function planMerge(
  survivor: ZibObject,
  others: readonly ZibObject[],
  { askAboutValues = true, allowMergingPowerups = false }: MergeOptions,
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
  let valueSource = merged[0]![ZibFieldKeys.AUTO_IMPORT] ? survivor : (withValues[0] ?? survivor);
  if (askAboutValues && differing.length > 1) {
    const chosen = await mergeDialogs().chooseValue(differing);
    if (!chosen) return undefined;
    valueSource = chosen;
  }
  return { survivor, merged, valueSource, allowMergingPowerups };
}

/** Kinds of Zibs whose instances stand for something that cannot be two in one, such as a file. */
export function isUnmergeableByTags(zib: ZibObject): boolean {
  const codes = [...zib.getAppliedPowerupCodes(), ...codesOfTags(zib)];
  return codes.some((code) => powerupDontAllowMergingInstances(code));
}

function codesOfTags(zib: ZibObject): string[] {
  const codes = zib.typeParentZib().flatMap((tag) => tag[ZibFieldKeys.REPRESENTS_POWERUP] || []);
  return codes.filter((code) => !isBuiltInPowerupCode(code));
}

async function reasonToRefuse(
  survivor: ZibObject,
  others: readonly ZibObject[],
  merged: readonly ZibObject[],
  allowMergingPowerups: boolean,
): Promise<string | undefined> {
  const all = [survivor, ...others];
  const isTable = (zib: ZibObject) => zib[ZibFieldKeys.VIEW_TYPE] === SearchPortalViewType.TABLE;
  if (all.some(isTable)) return translate("Merging tables is not supported.");
  for (const zib of merged) {
    if (await survivor.isDescendantOfAsync(zib)) {
      return translate("Cannot merge a bullet with one of its descendants");
    }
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
