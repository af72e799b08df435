/*
 * Decides whether the to-do page is offered: a question put to the graph, and a hook that joins
 * its answer with the user's setting.
 */
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { type GraphQuestion, useGraphAnswer } from "../documents/use_graph_answer.ts";

/** Whether there ever was a to-do. Who has none needs no way to them. */
export const hadTodos: GraphQuestion<boolean> = {
  delayMs: 300,
  ask: (graph) => graph.getBuiltinPowerupNumberForCode(BuiltInPowerupCode.Todo) !== undefined,
  // Once the answer is true, no change concerns it again. A change that names no paths may be
  // about anything, so it counts.
  isConcernedBy: ({ paths }, hadSome) =>
    !hadSome && (!paths || paths.some((path) => path.startsWith(ZibFieldKeys.APPLIED_POWERUPS))),
};

export function useHasTodos(): boolean {
  const hadSome = useGraphAnswer(hadTodos);
  return UserDataStore.enableTodoPage.useHook() && !!hadSome;
}
