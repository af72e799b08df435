/*
 * Checks what State tells subscribers while their set changes, and how the promise of when
 * settles.
 */
import { expect, test } from "vitest";
import { State } from "./state.ts";

test("subscribers hear each value in order and can leave or join while it is told", () => {
  const state = new State(0);
  const heard: string[] = [];
  // A Map being iterated passes over entries deleted before their turn and reaches those added
  // meanwhile, so third never hears 1 while joined does.
  state.subscribe((value, unsubscribe) => {
    heard.push(`first ${value}`);
    unsubscribe();
    leaveThird();
    state.subscribe((later) => heard.push(`joined ${later}`));
  });
  state.subscribeOnce((value) => heard.push(`once ${value}`));
  const leaveThird = state.subscribe((value) => heard.push(`third ${value}`));
  state.set(1);
  state.modify((value) => value + 1);
  expect(heard).toEqual(["first 1", "once 1", "joined 1", "joined 2"]);
});

test("when waits for a value that holds, the current one included", async () => {
  const state = new State("idle");
  const running = state.when((value) => value === "running");
  await state.when((value) => value === "idle");
  state.set("starting");
  state.set("running");
  await running;
  // The cast gets a string past the type check; anything but true or false rejects.
  await expect(state.when((() => "yes") as never)).rejects.toThrow("when result is not boolean");
});
