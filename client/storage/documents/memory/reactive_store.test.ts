/*
 * Pins down which readers a write to a `ReactiveStore` wakes, that views stay the same objects,
 * how change sets reach nested fields, and how indexes, sorting and the check for watched
 * documents behave. Each test starts with an empty store that has an index on `key`. Wakes are
 * counted with real `Tracker` computations.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { StoredDocument } from "#client/records/document_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { ReactiveStore } from "./reactive_store.ts";

interface View {
  document: StoredDocument;
  title: string;
}

let store: ReactiveStore<View>;
beforeEach(() => {
  store = new ReactiveStore("notes", "kessaro-test", (document) => ({
    document,
    get title() {
      return document.title;
    },
  }));
  store.createIndex("key");
});

/** Counts how often a read is woken. */
function watch(read: () => unknown): () => number {
  let runs = 0;
  const computation = Tracker.autorun(() => {
    runs++;
    read();
  }, "test");
  // The first run is the read itself and is not counted: three runs give 2. Going back to 1 lets
  // the next call count only what comes after this one.
  return () => {
    Tracker.flush();
    const woken = runs - 1;
    runs = 1;
    expect(computation.stopped).toBe(false);
    return woken;
  };
}

test("a write wakes who has read what it changes, and nobody else", () => {
  store.upsert({ _id: "a", title: "A", body: { text: "x" }, key: "k" });
  store.upsert({ _id: "b", title: "B" });
  // `byKey` is woken through the index in spite of `reactive: false`, while `none`, which reads by
  // id, is not.
  const readers = {
    a: watch(() => store.findOne("a")),
    b: watch(() => store.findOne("b")),
    titleOfA: watch(() => store.findOne("a", { fields: { title: 1 } })),
    bodyOfA: watch(() => store.findOne("a", { fields: { body: 1 } })),
    byKey: watch(() => store.findOne({ key: "k" }, { useIndex: "key", reactive: false })),
    missing: watch(() => store.findOne("c")),
    all: watch(() => store.findAllReactive()),
    none: watch(() => store.findOne("a", { reactive: false })),
  };
  // Calls every counter, which also sets it back, so no case sees the wakes of an earlier one.
  const woken = () => Object.entries(readers).flatMap(([name, count]) => (count() > 0 ? [name] : []));

  // The order matters, as each case starts from what the last one left. A second document with key
  // k wakes `byKey`, though `a` is still there under it; by the time of the removal `a` has lost
  // that key, so `byKey` sleeps on. Unloading `b` does not wake even its own reader.
  const cases: [string, () => unknown, string[]][] = [
    ["update of a field", () => store.update("a", { $set: { title: "A2" } }), ["a", "titleOfA", "all"]],
    ["update of a nested field", () => store.update("a", { $set: { "body.text": "y" } }), ["a", "bodyOfA", "all"]],
    ["replacing by an equal document", () => store.upsert(structuredClone(store.findOneRaw("a")!)), []],
    [
      "replacing by a document without a field",
      () => store.upsert({ _id: "a", title: "A2", key: "k" }),
      ["a", "bodyOfA", "all"],
    ],
    ["a document that comes", () => store.ensureDocsExist([{ _id: "c" }]), ["missing", "all"]],
    ["another document with the same key", () => store.upsert({ _id: "d", key: "k" }), ["byKey", "all"]],
    ["losing the key", () => store.update("a", { $set: { key: "other" } }), ["a", "byKey", "all"]],
    ["removal", () => store.remove("a"), ["a", "titleOfA", "bodyOfA", "all"]],
    ["unloading", () => store.unloadDocFromMemory("b"), []],
  ];
  for (const [name, write, expected] of cases) {
    write();
    expect(woken(), name).toEqual(expected);
  }
});

test("a view keeps its document for life", () => {
  store.upsert({ _id: "a", title: "one", old: true });
  const view = store.findOne("a")!;
  store.update("a", { $set: { title: "two" } });
  expect(view.title).toBe("two");
  // Replaces the fields inside the same document object: `old` is gone and the view stays.
  store.upsert({ _id: "a", title: "three" });
  expect(store.findOne("a")).toBe(view);
  expect(view.document).toEqual({ _id: "a", title: "three" });
});

test("change sets write into nested records, and never into prototypes", () => {
  store.upsert({ _id: "a", seven: 7, gone: { b: 1, c: 2 } });
  // `seven` holds a number, which gives way to a record so that `b` fits in. Undefined removes a
  // nested field, but turns a top-level one into null.
  store.update("a", { $set: { "seven.b": 1, "gone.b": undefined, title: undefined } });
  expect(store.findOneRaw("a")).toEqual({ _id: "a", seven: { b: 1 }, gone: { c: 2 }, title: null });

  for (const path of ["__proto__", "a.__proto__.polluted", "a.constructor.prototype.polluted"]) {
    expect(() => store.update("a", { $set: { title: "x", [path]: 1 } })).toThrow(
      `Refusing to set reserved nested key '${path}'`,
    );
  }
  // `title` comes first in the refused change set and is still null, so the paths are checked
  // before anything is written.
  expect(store.findOneRaw("a")!.title).toBeNull();
  expect(({} as any).polluted).toBeUndefined();
});

test("documents are found through indexes, by truthy values only", () => {
  store.upsert({ _id: "a", key: 5 });
  store.upsert({ _id: "b", key: 0 });
  store.upsert({ _id: "c", key: 5, kind: "x" });
  const idOf = (selector: Record<string, unknown>, useIndex?: string) =>
    store.findOne(selector, { useIndex })?.document._id;
  expect(idOf({ key: 5 }, "key")).toBe("a");
  expect(idOf({ key: 0 }, "key")).toBeUndefined();
  // A selector without an id finds nothing here unless an index is named.
  expect(idOf({ key: 5 })).toBeUndefined();
  expect(store.find({ key: 5, kind: "x" }, { useIndex: "key" }).fetch()).toHaveLength(1);
  expect(store.find({ kind: "x" }, { useIndex: "kind" }).fetch()).toEqual([]);

  const error = vi.spyOn(console, "error").mockImplementation(() => {});
  store.createIndex("kind");
  expect(error).toHaveBeenCalledWith("Index created after document exist", "notes", "kind");
  store.upsert({ _id: "d", kind: "x" });
  // `c` has the same kind but was there before the index, which takes in only later writes.
  expect(store.find({ kind: "x" }, { useIndex: "kind" }).fetch()[0].document._id).toBe("d");

  store.remove("a");
  expect(idOf({ key: 5 }, "key")).toBe("c");
  store.update("c", { $set: { key: 6 } });
  expect([idOf({ key: 5 }, "key"), idOf({ key: 6 }, "key")]).toEqual([undefined, "c"]);
});

test("searching sorts stably, with documents that lack the field last", () => {
  for (const [id, rank] of Object.entries({ a: 2, b: undefined, c: 1, d: 2 })) store.upsert({ _id: id, rank });
  const ids = (direction: 1 | -1) =>
    store
      .find({}, { sort: { rank: direction } })
      .fetch()
      .map(({ document }) => document._id)
      .join("");
  // Ranks are 1 for c, 2 for a and d, none for b. Ascending keeps a before d, as they were
  // inserted; descending is the exact reverse, so b comes first and d before a.
  expect([ids(1), ids(-1)]).toEqual(["cadb", "bdac"]);
});

test("a document that somebody watches can be told from one that may leave memory", () => {
  store.upsert({ _id: "a", key: "k" });
  expect(store.docHasActiveTrackerDependents("a")).toBe(false);
  // The third read never names `a`; it counts because the index entry under k leads to it.
  for (const read of [
    () => store.findOne("a"),
    () => store.findOne("a", { fields: { title: 1 } }),
    () => store.find({ key: "k" }, { useIndex: "key" }),
  ]) {
    const reader = Tracker.autorun(read, "test");
    expect(store.docHasActiveTrackerDependents("a")).toBe(true);
    reader.stop();
    expect(store.docHasActiveTrackerDependents("a")).toBe(false);
  }
});
