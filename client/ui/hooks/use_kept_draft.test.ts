/*
 * Drives the drafts through stubbed storages: one shared map stands for `localStorage`, and a
 * separate `sessionStorage` for each window. The knowledge base must be set before `keptDraft` is
 * called, because the key is built at once.
 */
import { afterEach, expect, test, vi } from "vitest";
import { setCurrentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { keptDraft, takeDraftsAlong } from "./use_kept_draft.ts";

afterEach(() => vi.unstubAllGlobals());

const storage = (stored = new Map<string, string>()) => ({
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, value: string) => void stored.set(key, value),
  removeItem: (key: string) => void stored.delete(key),
});

test("each window keeps its own text over a reload, and the next one begins with the last", () => {
  vi.stubGlobal("document", {});
  // As they lie on the computers of users.
  const stored = new Map([
    ["aiAgentComposer.kb", "to the tutor"],
    ["aiAgentComposer.kb.lesson", "in a lesson"],
    ["draft.kb.textExam", "for an exam"],
  ]);
  vi.stubGlobal("localStorage", storage(stored));
  setCurrentKnowledgeBaseId("kb");
  const [first, second, third] = [storage(), storage(), storage()];
  // Gives a fresh draft object each time, so whatever `get` answers comes from the storages alone.
  const inWindow = (window: typeof first) => {
    vi.stubGlobal("sessionStorage", window);
    return keptDraft("aiAgentComposer");
  };
  expect(inWindow(first).get()).toBe("to the tutor");
  expect(keptDraft("aiAgentComposer", "lesson").get()).toBe("in a lesson");
  expect(keptDraft("draft", "textExam").get()).toBe("for an exam");

  inWindow(first).set("one");
  inWindow(second).set("two");
  // The third window has nothing of its own and falls back to the shared text, which the second
  // wrote last.
  expect([first, second, third].map((window) => inWindow(window).get())).toEqual(["one", "two", "two"]);
  inWindow(first).set("");
  inWindow(second).set("two words");
  // An empty string is still an own text: only null lets `get` go on to the shared "two words".
  expect(inWindow(first).get()).toBe("");
});

test("who goes on in another knowledge base finds there what was typed", () => {
  vi.stubGlobal("document", {});
  const stored = new Map([
    ["draft.kb.textExam", "for an exam"],
    ["draft.others.textExam", "elsewhere"],
  ]);
  // `takeDraftsAlong` lists the keys by spreading the storage, so the texts must also be its own
  // properties.
  vi.stubGlobal("localStorage", { ...storage(stored), ...Object.fromEntries(stored) });
  vi.stubGlobal("sessionStorage", storage());
  setCurrentKnowledgeBaseId("kb");
  takeDraftsAlong("userA");
  setCurrentKnowledgeBaseId("userA");
  expect(keptDraft("draft", "textExam").get()).toBe("for an exam");
  expect(stored.has("draft.kb.textExam")).toBe(false);
});
