import { findExistingZibForPowerup } from "#client/model/powerups/powerup_zibs.ts";
import { setTaskRecurrence } from "#client/model/todos/tasks.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { ListedNote } from "./known_places.ts";

const { CustomCSS } = BuiltInPowerupCode;

/** The pages whose lines are styles: that which is here, and those of the backup. */
export async function findStylePages(
  knowledgeBaseId: string,
  notes: readonly ListedNote[],
  idOf: (id: string) => string | undefined,
): Promise<ReadonlySet<string>> {
  const pages = notes.flatMap(({ _id, rcrt }) => (rcrt === CustomCSS ? idOf(_id)! : []));
  const own = await findExistingZibForPowerup(CustomCSS, knowledgeBaseId);
  return new Set(own ? [own._id, ...pages] : pages);
}

/** Somebody else's styles are kept beside one's own, and change nothing until they are wanted. */
export async function tickOff(knowledgeBaseId: string, styles: string[]): Promise<boolean> {
  const written = (await getZibCollection(knowledgeBaseId).findManyAsync(styles)).filter((style) => !style.isEmpty());
  for (const style of written) {
    // A to-do that repeats would be open again a moment later.
    await setTaskRecurrence(style, "None", undefined);
    await style.setTodoStatus("Finished");
  }
  return written.length > 0;
}
