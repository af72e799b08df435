/*
 * Pins down when a `ZibTextCache` writes what was typed, in which order, and how it joins text
 * that arrives from elsewhere. The tests run against an in-memory store behind `lineTexts`, which
 * holds "old" for the Zib "z" at the start of each. Time is faked and a write takes 50 ms of it,
 * so the clock has to move before a pending write is awaited, or the test would hang. That is why
 * `dispose` is often started first and awaited later.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { failures } from "#client/runtime/needs.ts";
import { provide } from "#libs/shared/service.ts";
import { lineTextOf } from "./line_text.ts";
import { type LineText, lineTexts } from "./needs.ts";
import {
  completeZibText,
  flushAllTextCaches,
  replaceZibText,
  replaceZibTextLater,
  ZibTextCache,
} from "./zib_text_cache.ts";

let stored: Record<string, LineText>;
/**
 * The first key entry of each attempted write, failed ones included.
 */
let writes: string[];
let isDiskBroken: boolean;
let running: number;

beforeEach(() => {
  vi.useFakeTimers();
  stored = { z: { key: ["old"] } };
  writes = [];
  isDiskBroken = false;
  running = 0;
  provide(lineTexts, {
    read: (zibId) => stored[zibId],
    async write(zibId, text) {
      // Fails as soon as a write starts while another is under way.
      expect(++running).toBe(1);
      // The text is in the store from the start of the write, and a failure shows only 50 ms
      // later.
      if (!isDiskBroken) stored[zibId] = text;
      writes.push(String(text.key[0]));
      await new Promise((resolve) => setTimeout(resolve, 50));
      running--;
      if (isDiskBroken) throw new Error("disk full");
    },
    triggerExternalTextUpdateVersion: vi.fn(),
  });
});
afterEach(() => vi.useRealTimers());

const typed = (text: string) => ({ key: [text] });

test("writes in the first pause of 500 ms, and after 2 s at most", async () => {
  const cache = new ZibTextCache("z");
  // Key n is typed at (n - 1) * 100 ms. No pause reaches 500 ms, so the limit of 2 s cuts in at
  // 2000 ms, after key 20 and before key 21. Key 30 comes at 2900 ms and is written in the pause,
  // at 3400 ms.
  for (let key = 1; key <= 30; key++) {
    cache.edit(typed(`${key}`));
    await vi.advanceTimersByTimeAsync(100);
  }
  expect(writes).toEqual(["20"]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(writes).toEqual(["20", "30"]);
  expect(cache.dirty).toBe(false);
  await cache.dispose();
});

test("lets a word be typed to its end, so that undo leaves no half of it, but for 1 s at most", async () => {
  const cache = new ZibTextCache("z");
  const type = async (text: string) => {
    for (let end = 1; end <= text.length; end++) {
      // The last argument says that a word is still open. The limit of 2 s falls within "without",
      // so the write waits for the space typed at 2300 ms.
      cache.edit(typed(text.slice(0, end)), false, text[end - 1] !== " ");
      await vi.advanceTimersByTimeAsync(100);
    }
  };
  await type("nobody went out without need");
  expect(writes).toEqual(["nobody went out without "]);
  await vi.advanceTimersByTimeAsync(1000);
  await type("a".repeat(32));
  // A word without an end is cut at 2 s + 1 s: the thirtieth letter comes at 2900 ms, the next
  // only at 3000 ms. The slice skips the two writes of the sentence before.
  expect(writes.slice(2)).toEqual(["a".repeat(30)]);
  await vi.advanceTimersByTimeAsync(1000);
  await cache.dispose();
});

test("leaves a text to the edit that takes it along, but not for longer than 2 s", async () => {
  const cache = new ZibTextCache("z");
  for (const [edit, writtenAfter] of [
    ["short", 900],
    ["endless", 2500],
  ] as const) {
    // For "short" the promise resolves after 900 ms, later than the usual pause of 500 ms. For
    // "endless" it never does, so the write comes at 500 ms + 2 s.
    const isDone = new Promise<void>((resolve) => edit === "short" && setTimeout(resolve, 900));
    lineTexts().whenEditsAreWritten = () => isDone;
    cache.edit(typed(edit));
    await vi.advanceTimersByTimeAsync(writtenAfter - 100);
    expect(writes).not.toContain(edit);
    await vi.advanceTimersByTimeAsync(200);
    expect(writes).toContain(edit);
  }
  await cache.dispose();
});

test("writes no half of what an input method composes, and does not wait for the next composition", async () => {
  const cache = new ZibTextCache("z");
  for (const text of ["ni", "nihao"]) {
    cache.edit(typed(text), true);
    await vi.advanceTimersByTimeAsync(1200);
  }
  expect(writes).toEqual([]);
  cache.edit(typed("你好"), false);
  await vi.advanceTimersByTimeAsync(1);
  // The next composition starts 1 ms after the last one was finished. The finished text must still
  // be written alone, without the "s" that has just been opened.
  cache.edit(typed("你好 s"), true);
  await vi.advanceTimersByTimeAsync(1000);
  expect(writes).toEqual(["你好"]);
  const written = cache.dispose();
  await vi.advanceTimersByTimeAsync(50);
  await written;
});

test("what becomes known of an image waits for the word that an input method composes", async () => {
  const cache = new ZibTextCache("z");
  cache.edit(typed("しゃ"), true);
  void completeZibText("z", ({ key }) => ({ key: [`${key} and more`] }));
  await vi.advanceTimersByTimeAsync(6000);
  expect(lineTexts().triggerExternalTextUpdateVersion).not.toHaveBeenCalled();
  cache.edit(typed("写真"));
  await vi.advanceTimersByTimeAsync(1000);
  expect(lineTexts().triggerExternalTextUpdateVersion).toHaveBeenCalledOnce();

  // A last syllable that stays open until the next key.
  cache.edit(typed("사진"), true);
  void completeZibText("z", (text) => text);
  // Here the composition never ends. The 6 s above were not enough to let the completion through,
  // but 11 s must be.
  await vi.advanceTimersByTimeAsync(11_000);
  expect(lineTexts().triggerExternalTextUpdateVersion).toHaveBeenCalledTimes(2);
  await cache.dispose();
});

test("a line is one text to its editor and two to its Zib", async () => {
  const cache = new ZibTextCache("z");
  // An empty `value` is a card whose back has no text yet, and must not come back as a line
  // without a `value`.
  for (const text of [{ key: ["front"], value: ["back"] }, { key: ["front"], value: [] }, { key: ["no card"] }]) {
    cache.edit(text);
    expect(lineTextOf(cache.getCurrentRichText())).toEqual(text);
  }
  const written = cache.dispose();
  await vi.advanceTimersByTimeAsync(50);
  await written;
});

test("a cache in which nobody typed writes nothing over newer text", async () => {
  const shown = new ZibTextCache("z");
  // Changes the store behind the cache's back. The cache still holds "old", and writing that out
  // would lose the newer text.
  stored.z = typed("newer, from another window");
  await shown.flush();
  await shown.dispose();
  expect(writes).toEqual([]);
  expect(new ZibTextCache("z").getCurrentRichText()).toEqual(["newer, from another window"]);
});

test("what another window has written meanwhile stays in the text", async () => {
  const cache = new ZibTextCache("z");
  cache.edit(typed("old times"));
  stored.z = typed("very old");
  expect(cache.takeStored()).toBe(true);
  // Both sides started from "old": one put "very" before it, the other "times" after it, and the
  // merge keeps both.
  expect(cache.currentZibCache).toEqual(typed("very old times"));
  await vi.advanceTimersByTimeAsync(600);
  // Its own text comes back.
  expect(cache.takeStored()).toBe(true);
  cache.edit(typed("very old times!"));
  // The store still has the text without the exclamation mark, which must not undo the key just
  // typed.
  expect(cache.takeStored()).toBe(false);
  const written = cache.dispose();
  await vi.advanceTimersByTimeAsync(100);
  await written;
  expect(stored.z).toEqual(typed("very old times!"));
});

test("what comes from another window during a write is shown after it, and the next keys build on it", async () => {
  const write = vi.spyOn(lineTexts(), "write");
  const cache = new ZibTextCache("z");
  for (const [typedMeanwhile, shown] of [
    [undefined, "very old!"],
    ["very old!!?", "so very old!!?"],
  ] as const) {
    cache.edit(typed(`${cache.currentZibCache.key}!`));
    const written = cache.flush();
    if (typedMeanwhile) cache.edit(typed(typedMeanwhile));
    await vi.advanceTimersByTimeAsync(10);
    stored.z = typed(typedMeanwhile ? "so very old!!" : "very old!");
    // While a write runs, the stored text is not taken over at once. The cache merges it when the
    // write has ended, 50 ms after its start.
    expect(cache.takeStored()).toBe(false);
    await vi.advanceTimersByTimeAsync(50);
    await written;
    // In the second round the write carries "very old!!", "?" is typed during it and "so" arrives
    // from outside. The result holds all three.
    expect(cache.currentZibCache).toEqual(typed(shown));
  }
  expect(lineTexts().triggerExternalTextUpdateVersion).toHaveBeenCalledTimes(2);
  const written = cache.dispose();
  await vi.advanceTimersByTimeAsync(50);
  await written;
  // The third argument is the text on which the written one builds, here what the other window
  // stored last.
  expect(write).toHaveBeenLastCalledWith("z", typed("so very old!!?"), typed("so very old!!"));
});

test("what is typed during a write is written after it, never beside it", async () => {
  const cache = new ZibTextCache("z");
  cache.edit(typed("a"));
  const first = cache.flush();
  cache.edit(typed("ab"));
  const second = cache.dispose();
  await vi.advanceTimersByTimeAsync(200);
  await Promise.all([first, second]);
  expect(writes).toEqual(["a", "ab"]);
  // No timer left over from the edits may write the same text again.
  await vi.advanceTimersByTimeAsync(5000);
  expect(writes).toHaveLength(2);
});

test("a text that waits for the write before it takes nothing along that is typed meanwhile", async () => {
  const cache = new ZibTextCache("z");
  for (const text of ["a", "ab", "abc"]) {
    cache.edit(typed(text));
    // Each flush keeps the text of its own moment, though the second and third have to queue
    // behind the first. "abcd" has no flush and waits for the usual pause.
    void cache.flush();
  }
  cache.edit(typed("abcd"));
  await vi.advanceTimersByTimeAsync(200);
  expect(writes).toEqual(["a", "ab", "abc"]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(stored.z).toEqual(typed("abcd"));
});

test("a replaced text is not written over by what was typed before, in any line of that Zib", async () => {
  const [line, title] = [new ZibTextCache("z"), new ZibTextCache("z")];
  line.edit(typed("pho"));
  const flushed = line.flush();
  line.edit(typed("phot"));
  // The replacement builds on the unsaved "phot", not on the "pho" being written, and the other
  // cache of the Zib shows it at once. "phot" never becomes a write of its own.
  const replaced = replaceZibText("z", ({ key }) => typed(`${key[0]}osynthesis`));
  expect(title.currentZibCache).toEqual(typed("photosynthesis"));
  await vi.advanceTimersByTimeAsync(5000);
  await Promise.all([flushed, replaced, line.dispose(), title.dispose()]);
  expect(stored.z).toEqual(typed("photosynthesis"));
  expect(writes).toEqual(["pho", "photosynthesis"]);
});

test("what was typed before something arrived is a write of its own", async () => {
  const cache = new ZibTextCache("z");
  cache.edit(typed("see"));
  // Unlike `replaceZibText` above, this first writes the pending "see" by itself, then the text
  // with the addition.
  const arrived = replaceZibTextLater("z", ({ key }) => typed(`${key[0]} this page`));
  await vi.advanceTimersByTimeAsync(200);
  await Promise.all([arrived, cache.dispose()]);
  expect(writes).toEqual(["see", "see this page"]);
});

test("words that could not be written are kept and tried again", async () => {
  const report = vi.fn();
  const restore = provide(failures, { report });
  const cache = new ZibTextCache("z");
  isDiskBroken = true;
  cache.edit(typed("kept"));
  await vi.advanceTimersByTimeAsync(600);
  expect(report).toHaveBeenCalledOnce();
  expect(cache.dirty).toBe(true);
  // The expectation is attached before the clock moves, so that the rejection finds a handler when
  // it comes.
  const failed = expect(flushAllTextCaches()).rejects.toThrow("disk full");
  await vi.advanceTimersByTimeAsync(60);
  await failed;
  isDiskBroken = false;
  // Nobody types or flushes here: the cache has to try again by itself.
  await vi.advanceTimersByTimeAsync(3000);
  expect(stored.z).toEqual(typed("kept"));
  restore();
});
