/*
 * Runs the worker's linker and real client linkers against each other in one thread, joined by
 * `MessageChannel` ports. A fresh worker with a plain object as its scope is built before each
 * test; a window connects when its linker calls that scope's `onconnect`. Messages still arrive
 * asynchronously, so several tests poll until one has taken effect.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Gigalink } from "./gigalink.ts";
import type { LinkMessage } from "./linker_messages.ts";
import { SharedWorkerClientLinker } from "./shared_worker_client_linker.ts";
import { SharedWorkerLinker } from "./shared_worker_linker.ts";

let scope: any;
let worker: Gigalink;
const windows: MessagePort[] = [];
beforeEach(() => {
  vi.stubGlobal("addEventListener", () => {});
  vi.spyOn(console, "error").mockImplementation(() => {});
  scope = { onconnect: null, addEventListener() {}, close() {} };
  // With beats 20 ms apart, a silent port has its first miss after more than 40 ms and its second,
  // the limit here, one beat later.
  const linker = new SharedWorkerLinker("test-worker", { heartbeatInterval: 20, portDieAfterNAttempts: 2 }, scope);
  // Its result is a function, which structured cloning refuses.
  const unsendable = () => () => {};
  worker = new Gigalink({ double: (_window, value: number) => value * 2, unsendable }, linker);
});
afterEach(() => {
  for (const port of windows.splice(0)) port.close();
  vi.unstubAllGlobals();
});

/** A window of the application, with a look at what goes over its port. */
function openWindow(handlers: Record<string, (...args: any[]) => unknown> = {}) {
  const { port1, port2 } = new MessageChannel();
  windows.push(port1, port2);
  const received: LinkMessage[] = [];
  // Nothing is delivered before the linker calls `port.start()`, so this listener sees the first
  // message too.
  port1.addEventListener("message", ({ data }) => void received.push(data));
  const linker = new SharedWorkerClientLinker("test-worker", () => {
    scope.onconnect({ ports: [port2] });
    return { port: port1, addEventListener() {} } as unknown as SharedWorker;
  });
  return { link: new Gigalink(handlers, linker), port: port1, received };
}

/** Nothing comes from it afterwards, not even a heartbeat that was due. */
function closeWindow(port: MessagePort): void {
  port.postMessage({ type: "tabClosed" });
  port.close();
}

test("commands go both ways, with results and failures", async () => {
  const { link } = openWindow({
    greet: (_worker, name: string) => `hello ${name}`,
    unsendable: () => () => {},
    fail: () => {
      throw new TypeError("no");
    },
  });
  // They wait for the worker to answer.
  const waiting = [link.send.double(() => {}), link.send.double(4)];
  // Posting the function throws only when the waiting commands are sent. That command alone is
  // rejected; the one behind it still goes and returns 4 * 2 = 8.
  await expect(waiting[0]).rejects.toThrow("could not be cloned");
  expect(await waiting[1]).toBe(8);
  expect(await worker.send.greet("you")).toBe("hello you");
  await expect(worker.send.fail()).rejects.toMatchObject({ message: "no", name: "TypeError" });
  for (const { send } of [worker, link]) await expect(send.unsendable()).rejects.toThrow("could not be cloned");
  // Plain objects inherit `constructor`, yet it must not pass for a handler.
  for (const name of ["triple", "constructor"]) {
    await expect(link.send[name]()).rejects.toThrow(
      `Command=${name} not found! Known commands are: double, unsendable`,
    );
  }
});

test("the worker does not wait for windows that are closed", async () => {
  const never = () => new Promise(() => {});
  const closing = openWindow({ work: never });
  const open = openWindow({ work: () => "done" });
  const [ref] = worker.getCurrentRefs();
  const waiting = [worker.sendToRef(ref).work(), worker.sendToAll.work()];
  // Time for both `init` messages to arrive and the commands to go out, so that the window closes
  // while one is under way.
  await new Promise((resolve) => setTimeout(resolve, 5));
  closeWindow(closing.port);
  await expect(waiting[0]).rejects.toThrow("Tab closed");
  expect(await waiting[1]).toMatchObject([{ result: "done" }]);
  await expect(worker.sendToRef(ref).work()).rejects.toThrow("Tab closed");
  expect(await worker.send.work()).toBe("done");
  closeWindow(open.port);
  // Until the notice of closing arrives, the command still goes to this window and fails with "Tab
  // closed", so the check is repeated.
  await vi.waitFor(() => expect(worker.send.work()).rejects.toThrow("No ports available"));
});

test("a link that was stopped leaves nobody waiting, and is closed for the worker", async () => {
  const { link } = openWindow();
  expect(await link.send.double(1)).toBe(2);
  const [ref] = worker.getCurrentRefs();
  // No `await` stands between this and `stop()`, so the answer cannot come first.
  const [unanswered] = [link.send.double(2)];
  (link.getLinker() as SharedWorkerClientLinker).stop();
  await expect(unanswered).rejects.toThrow("test-worker was stopped during double");
  await vi.waitFor(() => expect(worker.sendToRef(ref).greet()).rejects.toThrow("Tab closed"));
});

test("a function that runs in a frozen window fails; its late answer is dropped, an unknown one is reported", async () => {
  // Nothing but the port: it never answers.
  const { port1: frozen, port2 } = new MessageChannel();
  windows.push(frozen, port2);
  scope.onconnect({ ports: [port2] });
  const received: any[] = [];
  frozen.addEventListener("message", ({ data }) => void received.push(data));
  frozen.start();
  // Without this the command would wait for a first window and never go out.
  frozen.postMessage({ type: "init" });
  await expect(worker.send.runTabFunction("route", "name", [])).rejects.toThrow("Tab stopped responding");
  expect(worker.getResponsiveRefs()).toEqual([]);

  const { id } = received.find(({ type }) => type === "handleCommand").data;
  // The worker remembers this id as cancelled for this port and drops the reply. The next id it
  // has never sent, so that one is reported.
  frozen.postMessage({ type: "commandHandled", data: { id, command: "runTabFunction", res: 1 } });
  frozen.postMessage({ type: "commandHandled", data: { id: "unknown", command: "x", res: 1 } });
  await vi.waitFor(async () => {
    frozen.postMessage({ type: "heartbeat" });
    await new Promise((resolve) => setTimeout(resolve, 2));
    expect(worker.getResponsiveRefs()).toHaveLength(1);
  });
  const errors = () => received.filter(({ type }) => type === "errorHappened").map(({ data }) => data.error);
  await vi.waitFor(() => expect(errors()).toHaveLength(1));
  expect(errors()[0]).toMatch(/^Failed to find matching message: .*"replyId":"unknown"/);
});

test("heartbeats do not answer each other for ever", async () => {
  const { received } = openWindow();
  await new Promise((resolve) => setTimeout(resolve, 200));
  // About twelve are expected: one on connecting, some ten beats in 200 ms, and one reply to the
  // window's only answer.
  expect(received.filter(({ type }) => type === "heartbeat").length).toBeLessThan(20);
});
