/*
 * Runs toggleTodos on small outlines and compares the statuses of the lines, in some tests also
 * their task data, with what is expected. Each test opens an outline, gives its lines a status and
 * passes them to a minimal lookup in place of a selection. The presses share the memory of former
 * tasks in toggle_todos.ts, so what one press leaves there can decide what the next one does.
 */
import { beforeAll, expect, test, vi } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { makeZibATask, taskOfZib } from "#client/model/todos/tasks.ts";
import type { TodoStatus } from "#client/model/todos/todo_status.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { CommandLookup } from "./command_lookup.ts";
import { toggleTodos } from "./toggle_todos.ts";

beforeAll(() => {
  registerBuiltInPowerups([]);
  // There are no settings here in which uses could be counted.
  vi.spyOn(console, "error").mockImplementation(() => {});
});

const [none, open, done] = [undefined, "Unfinished", "Finished"] as const;

/**
 * Hands the lines straight to the body and ignores the third argument of `write`, so the lookup
 * needs no selection. The promise of the body comes back, and a test has to await it before it
 * reads a status.
 */
const toggle = (zibs: ZibObject[]) => toggleTodos({ write: (_name, body) => body(zibs) } as CommandLookup);

test.each<[string, (TodoStatus | undefined)[], (TodoStatus | undefined)[]]>([
  ["a plain line", [none], [open]],
  ["an open one", [open], [done]],
  ["a done one", [done], [none]],
  ["plain, open and done ones", [none, open, done], [open, done, done]],
  ["open and done ones", [open, done], [done, done]],
  ["only done ones", [done, done], [none, none]],
])("%s", async (_, before, after) => {
  const ids = before.map((_, i) => `line${i}`);
  const find = await openOutline(ids.join("\n"));
  const zibs = ids.map(find);
  for (const [i, zib] of zibs.entries()) await zib.setTodoStatus(before[i]);
  await toggle(zibs);
  expect(zibs.map((zib) => zib.getTodoStatus())).toEqual(after);
});

test("the empty to-do that Enter has begun is not done yet", async () => {
  const zib = (await openOutline("line", { line: { key: [] } }))("line");
  await zib.setTodoStatus(open);
  await toggle([zib]);
  expect(zib.getTodoStatus()).toBe(open);
});

test("who takes a tick back with the key, past a plain line, finds the dates as they were", async () => {
  const zib = (await openOutline("line"))("line");
  await makeZibATask(zib, { dueDate: { date: new Date(2027, 2, 9), time: "14:30" }, priority: 2 });
  const before = taskOfZib(zib);
  // Open becomes done, done becomes plain, and plain becomes open again. The second press keeps
  // the task for a moment, and the third puts it back.
  for (let press = 0; press < 3; press++) await toggle([zib]);
  expect([zib.getTodoStatus(), taskOfZib(zib)]).toEqual([open, before]);
});

test("the things to pack are open again for the next trip, without their headings, which get boxes only among plain lines", async () => {
  const find = await openOutline("clothes\n  shirts\n    white\nbathroom\n  soap");
  const ids = ["clothes", "shirts", "white", "bathroom", "soap"];
  const zibs = ids.map(find);
  const states = () => zibs.map((zib) => zib.getTodoStatus());
  for (const id of ["white", "soap"]) await find(id).setTodoStatus(done);
  await toggle(zibs);
  expect(states()).toEqual([none, none, none, none, none]);
  await toggle(zibs);
  expect(states()).toEqual([none, none, open, none, open]);
  await find("soap").setTodoStatus(done);
  await toggle(zibs);
  expect(states()).toEqual([none, none, done, none, done]);
  // Set directly and not by toggleTodos, so no former task is kept. Without one nothing marks the
  // headings as headings, and all five lines get boxes.
  for (const id of ["white", "soap"]) await find(id).setTodoStatus(none);
  await toggle(zibs);
  expect(states()).toEqual([open, open, open, open, open]);
});

test("a line that is made a to-do later begins without its old dates", async () => {
  const zib = (await openOutline("line"))("line");
  await makeZibATask(zib, { priority: 2 });
  await toggle([zib]);
  // Only the press that takes the tick back runs under the fake clock, so its timer can be run at
  // once instead of after a minute.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  await toggle([zib]);
  vi.runAllTimers();
  vi.useRealTimers();
  await toggle([zib]);
  expect([zib.getTodoStatus(), taskOfZib(zib)?.priority]).toEqual([open, undefined]);
});
