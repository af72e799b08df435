import { RemoveReason } from "#client/records/remove_reason.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import type { KnowledgeBaseId } from "#client/storage/ids/knowledge_base_forms.ts";
import { idsOf } from "../upgrades/stored_documents.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { removeZibs } from "./removal.ts";

const AT_ONCE = 200;

/**
 * All that the user has in the knowledge base goes to its trash. The Zibs of powerups stay: the application would only make
 * them anew. In the heavy worker. What is written meanwhile elsewhere waits for one batch, never for all.
 */
export async function deleteAllZib(knowledgeBaseId: KnowledgeBaseId): Promise<void> {
  const collection = getZibCollection(knowledgeBaseId);
  const slices = new TimeSlices();
  const ids = await idsOf(collection);
  for (let i = 0; i < ids.length; i += AT_ONCE) {
    const zibs = await collection.findManyAsync(ids.slice(i, i + AT_ONCE), { reactive: false });
    const parents = await collection.findManyAsync([...new Set(zibs.flatMap((zib) => zib.parent ?? []))]);
    const parentById = new Map(parents.map((parent) => [parent._id, parent]));
    const tops = zibs.filter((zib) => {
      const parent = parentById.get(zib.parent ?? "");
      return !belongsToPowerups(zib) && (!parent || belongsToPowerups(parent));
    });
    // References go with what holds them, and lead to the same notes again when all is restored.
    const options = { skipLargeDeletionConfirmation: true, updateReferences: false };
    if (tops.length > 0) await removeZibs(tops, RemoveReason.DELETE_ALL, options);
    await slices.pause();
  }
}

const belongsToPowerups = (zib: ZibObject) =>
  zib.isPowerup() || Boolean(zib[ZibFieldKeys.REPRESENTS_PLUGIN_POWERUP_SLOT]);
