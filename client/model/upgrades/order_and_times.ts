/*
 * Walks over stored Zibs and repairs broken position keys, missing times, portals left without a
 * fitting parent, and derived fields. Each step hands forEachZib a callback that checks its Zib
 * and writes only where needed, except the last, which leaves this to recomputeDerivedFieldsOfZib.
 * The steps share no state.
 */
import { M_CREATION_OR_LAST_UNDELETE_TIME } from "#client/records/document_fields.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { isBrokenKey, repairKey } from "../order_keys.ts";
import { recomputeDerivedFieldsOfZib } from "../zib/derived_fields.ts";
import { forEachZib } from "./stored_documents.ts";
import type { UpgradeAction } from "./upgrade_step.ts";

/** Repairs of where Zibs stand and when they were made. */

const { CREATED_AT, PARENT_FRACTIONAL_INDEX, TRANSIENT_PORTAL_BUNDLE_ID_IN_SEARCH_PORTAL: TRANSIENT } = ZibFieldKeys;

export const fixFractionalIndices: UpgradeAction = (context) =>
  forEachZib(
    context,
    "fixFractionalIndices",
    async (zib) => {
      const key = zib[PARENT_FRACTIONAL_INDEX];
      // A Zib without a key is left alone. The broken key is kept beside the repaired one.
      if (key && isBrokenKey(key)) await zib.update({ [PARENT_FRACTIONAL_INDEX]: repairKey(key), brokenIndex: key });
    },
    PARENT_FRACTIONAL_INDEX,
  );

export const ensureHasCreatedAt: UpgradeAction = (context) =>
  forEachZib(context, "ensureHasCreatedAt", async (zib) => {
    // Read before either update, so the creation time can be taken from it. With 1000 here and no
    // creation time, that becomes 1000 and this field stays; if both are missing, both get the
    // current time.
    const madeAt = zib[M_CREATION_OR_LAST_UNDELETE_TIME];
    if (!zib[CREATED_AT]) await zib.update({ [CREATED_AT]: madeAt ?? currentTimeMs(), migrateCreatedAt: true });
    if (!madeAt) await zib.update({ [M_CREATION_OR_LAST_UNDELETE_TIME]: currentTimeMs(), migrateM: true });
  });

/** Search portals make portals for groups of results. One without its search portal belongs to nobody. */
export const removeDetachedTransientPortals: UpgradeAction = (context) =>
  forEachZib(
    context,
    "removeDetachedTransientPortals",
    async (zib) => {
      // The parent is loaded only for transient portals. One whose parent can't be found is
      // removed like one below the wrong kind of parent.
      const parent = zib[TRANSIENT] ? await zib.parentZibAsync() : undefined;
      if (zib[TRANSIENT] && !parent?.canHaveTransientPortalChildren()) await zib.remove(RemoveReason.TRANSIENT_ORPHAN);
    },
    TRANSIENT,
  );

export const recomputeDerivedFields: UpgradeAction = (context) =>
  forEachZib(context, "recomputeDerivedFields", recomputeDerivedFieldsOfZib);
