/*
 * Puts two linkers on one emitter, each sending the event that the other receives, and drives
 * their pings and timeouts with fake timers. The tests cover a side that comes late, a command
 * without an answer, and a start that fails.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createEmitter } from "#client/runtime/signals/emitter.ts";
import { type EventCarrier, EventEmitterLinker, type EventEmitterLinkerOptions } from "./event_emitter_linker.ts";
import { type CommandHandlers, Gigalink } from "./gigalink.ts";

let emitter: EventCarrier;
const linkers: EventEmitterLinker[] = [];
beforeEach(() => {
  vi.useFakeTimers();
  for (const method of ["log", "error"] as const) vi.spyOn(console, method).mockImplementation(() => {});
  emitter = createEmitter();
});
afterEach(() => {
  for (const linker of linkers.splice(0)) linker.dispose();
  vi.useRealTimers();
});

function open(side: "here" | "there", handlers: CommandHandlers, options?: Partial<EventEmitterLinkerOptions>) {
  const other = side === "here" ? "there" : "here";
  const linker = new EventEmitterLinker(emitter, { sends: side, receives: other, ...options });
  linkers.push(linker);
  return { linker, link: new Gigalink(handlers, linker) };
}

test("commands wait for a side that comes late, which first learns what it has to know", async () => {
  const here = open("here", { greet: (_peer, name) => `hello ${name}` }, { getInitializationData: () => "data" });
  const doubled = here.link.send.double(4);
  // Longer than the 5000 ms timeout. The command survives, because its clock starts only when it
  // is sent, after the start.
  await vi.advanceTimersByTimeAsync(7000);
  const told: string[] = [];
  const there = open(
    "there",
    {
      double: (_peer, value) => {
        told.push("command");
        return value * 2;
      },
    },
    { onInitialize: (data) => void told.push(data) },
  );
  // More than the 500 ms between pings, so the late side is found with the next one at the latest.
  await vi.advanceTimersByTimeAsync(600);
  expect(await doubled).toBe(8);
  expect(told).toEqual(["data", "command"]);
  expect(await there.link.send.greet("you")).toBe("hello you");
  await expect(there.link.send.sing()).rejects.toThrow("Command=sing not found!");
  expect(here.linker.connectionState.getNonReactive()).toBe("connected");
});

test("a command that nobody answers fails, and so do those behind a start that has failed", async () => {
  const here = open("here", {});
  const there = open("there", { work: () => new Promise(() => {}) });
  // Lets both sides finish their start, so that the command leaves at once and reports
  // `initialized=true`.
  await vi.advanceTimersByTimeAsync(0);
  // The expectation is attached before time moves on, so the rejection already has a handler when
  // it comes.
  const lost = expect(here.link.send.work()).rejects.toThrow(
    "Command timed out; command=work phase=acknowledgement initialized=true timeoutMs=5000 elapsedMs=5000",
  );
  await vi.advanceTimersByTimeAsync(5000);
  await lost;
  expect(here.linker.connectionState.getNonReactive()).toBe("disconnected");

  there.linker.dispose();
  here.linker.dispose();
  // `dispose` removes the listeners in a timer of 0 ms. Until that has run, the old pair would
  // still hear the new one on the same emitter.
  await vi.advanceTimersByTimeAsync(0);
  open("there", {}, { onInitialize: () => Promise.reject(new Error("wrong version")) });
  // No time has to pass here: the other side already listens, and its error comes back as the
  // answer to `initialize`.
  await expect(open("here", {}).link.send.work()).rejects.toThrow(
    "EventEmitterLinker initialization failed. Cannot send command 'work': wrong version",
  );
});
