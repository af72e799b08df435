import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { undoHistory } from "../undo/undo_history.ts";
import { fieldPath } from "../zib/field_path.ts";
import { createChildZib } from "../zib/new_zib.ts";
import { zibsMerged } from "../zib/zib_events.ts";
import { getTinyGraphAsync } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";
import { type MergeOptions, type MergePlan, planMerge } from "./merge_plan.ts";
import { moveReferences } from "./moved_references.ts";
import { moveFields, movePlaces, movePowerups, moveTags } from "./moved_relations.ts";

/**
 * Uniting Zibs. The one that the method is called on survives and takes over what hangs on the others: children, powerups,
 * tags, references, places in portals and cards. Everything is checked and asked before the first write.
 */
export interface Merging {
  /** Answers whether it happened. The user may have been asked, and have given up. */
  mergeAll(others: readonly ZibObject[], options?: MergeOptions): Promise<boolean>;
  merge(other: ZibObject, options?: MergeOptions): Promise<boolean>;
  /**
   * The text of the other one becomes an alias, which references to it go on showing. Answers the portal to the survivor
   * that takes its place.
   */
  mergeAndSetAlias(other: ZibObject, options?: MergeOptions): Promise<ZibObject | undefined>;
  zibIdsMergedIntoThis(): string[];
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends Merging {}
}

type MergeStep = (survivor: ZibObject, merged: readonly ZibObject[]) => Promise<void>;
const steps = new Set<MergeStep>();

/** What features keep about Zibs elsewhere, such as cards, passes to the survivor, in the same write. */
export function whenZibsMerge(step: MergeStep): () => void {
  steps.add(step);
  return () => steps.delete(step);
}

const { ALIASES, KEY, MERGE_HISTORY, VALUE } = ZibFieldKeys;
const { MultiLineCard } = BuiltInPowerupCode;

defineZibMethods<Merging>(
  {},
  {
    async mergeAll(others, options = {}) {
      const plan = await planMerge(this, others, options);
      if (!plan) return false;
      await runMerge(plan);
      return true;
    },
    merge(other, options) {
      return this.mergeAll([other], options);
    },
    async mergeAndSetAlias(other, options = {}) {
      const plan = await planMerge(this, [other], options);
      if (!plan) return undefined;
      return writeGuarantee(`mergeAndSetAlias.${this._id}`, async () => {
        const alias = await this.getOrCreateAliasWithText(other.key ?? []);
        const place = await other.parentZibAsync();
        const portal = await place?.makeVisibleInDocumentOrCreatePortal(other._id, this, 1, { forceAddPortal: true });
        await runMerge(plan, { aliasId: alias?.aliasId, keepsPlace: !!portal });
        return portal;
      });
    },
    zibIdsMergedIntoThis() {
      return Object.keys(this[MERGE_HISTORY] ?? {});
    },
  },
);

/** The Zib that a removed one was merged into. */
export async function findZibThisWasMergedInto(zibId: string, knowledgeBaseId: string): Promise<string | undefined> {
  return (await getTinyGraphAsync(knowledgeBaseId)).findZibThisWasMergedInto(zibId);
}

interface MergeDetails {
  /** What references to the merged Zibs show. */
  aliasId?: string;
  /** The survivor stays where it is, also at the top level. */
  keepsPlace?: boolean;
}

export function runMerge(plan: MergePlan, { aliasId, keepsPlace }: MergeDetails = {}): Promise<void> {
  const { survivor, merged, allowMergingPowerups } = plan;
  return writeGuarantee(`merge.${survivor._id}.${merged.length}`, async () => {
    const now = currentTimeMs();
    const entries = merged.map((zib) => [fieldPath(MERGE_HISTORY, zib._id, "m"), { d: now }]);
    const aliases = [survivor, ...merged].flatMap((zib) => zib.getAliases());
    await survivor.update({ ...Object.fromEntries(entries), ...(aliases.length > 0 && { [ALIASES]: aliases }) });

    const home = merged.find((zib) => zib.parent);
    const move = { allowMovePowerup: allowMergingPowerups };
    if (!survivor.parent && home && !keepsPlace) await survivor.setParent(await home.parentZibAsync(), undefined, move);

    await keepValue(plan);
    for (const zib of merged) await moveChildren(zib, survivor, allowMergingPowerups);
    await movePowerups(survivor, merged);
    await moveFields(survivor, merged);
    await moveReferences(survivor, merged, aliasId);
    await moveTags(survivor, merged);
    await movePlaces(survivor, merged);
    await undoHistory.includingCards(async () => {
      for (const step of steps) await step(survivor, merged);
    });

    // Children that could not move take the place of their parent.
    const options = { allowRemovePowerup: allowMergingPowerups, removeChildren: false, updateReferences: false };
    for (const zib of merged) await zib.remove(RemoveReason.MERGE_MERGED, options);
    const mergedIds = merged.map(({ _id }) => _id);
    zibsMerged.dispatchEvent({ owner: survivor.owner, survivorId: survivor._id, mergedIds });
  });
}

async function moveChildren(from: ZibObject, to: ZibObject, allowMovePowerup: boolean): Promise<void> {
  const children = await from.childrenZibAsync();
  const [first, ...extraFollowingSiblings] = children.filter(
    (child) => child._id !== to._id && (allowMovePowerup || !child.isPowerup()),
  );
  await first?.setParent(to, undefined, { extraFollowingSiblings, allowMovePowerup });
}

/** A line with card items has its value among them. */
async function keepValue({ survivor, merged, valueSource }: MergePlan): Promise<void> {
  const value = valueSource.value;
  const hasCardItems = [survivor, ...merged].some((zib) => zib.anyChildHasPowerup(MultiLineCard));
  if (hasCardItems && value?.length) {
    const item = await createChildZib(survivor, { [KEY]: value }, 0);
    await item.addPowerupByCode(MultiLineCard);
    await survivor.update({ [VALUE]: undefined });
  } else if (valueSource !== survivor) await survivor.update({ [VALUE]: value });
}
