/*
 * Checks that the text of an id decides its kind, how the placeholder and an empty id resolve, and
 * which database name and folder follow from an id. Account, lists and home folder are put in
 * place with `provide`, which returns a function that undoes it; the tests call that at their end
 * so that later ones start without these values. The staging test loads the folder code afresh
 * instead, under a changed environment.
 */
import { expect, test, vi } from "vitest";
import { provide } from "#libs/shared/service.ts";
import { account, desktopFolders, knowledgeBaseLists } from "../needs.ts";
import { getDatabaseName, getKnowledgeBaseIdFromDatabaseName } from "./database_name.ts";
import { generateId, isDocumentId } from "./document_id.ts";
import { getKnowledgeBaseFolderPath, getLocalKnowledgeBaseDirectory } from "./knowledge_base_folder.ts";
import {
  assertDatabaseStoreEnabled,
  CURRENT_KNOWLEDGE_BASE,
  isArticleKnowledgeBase,
  isLocalKnowledgeBase,
  isPublishedKnowledgeBase,
  isSharedArticlePreviewKnowledgeBase,
  isUserKnowledgeBase,
  resolveKnowledgeBaseId,
  resolveKnowledgeBaseIdForURL,
} from "./knowledge_base_id.ts";

test("the form of an id tells the kind of its knowledge base", () => {
  const kinds = { isLocalKnowledgeBase, isPublishedKnowledgeBase, isArticleKnowledgeBase, isUserKnowledgeBase };
  // Collects every predicate that holds, so a case also fails when an id counts as two kinds at
  // once.
  const kindsOf = (id: string) => Object.entries(kinds).flatMap(([name, is]) => (is(id) ? [name] : []));
  const cases: Record<string, string[]> = {
    aB3dE5gH7jK9mN1pQ: ["isUserKnowledgeBase"],
    me: [],
    "local-1": ["isLocalKnowledgeBase"],
    published_knowledge_base_1: ["isPublishedKnowledgeBase"],
    "a/123": ["isArticleKnowledgeBase"],
    "kessaro-a/123": ["isArticleKnowledgeBase"],
    browser: [],
    null: [],
    "": [],
  };
  for (const [id, expected] of Object.entries(cases)) expect(kindsOf(id), id).toEqual(expected);
  // The check for local ones does not strip "kessaro-" first, unlike those for published and
  // article ones.
  expect(isLocalKnowledgeBase("kessaro-local-1")).toBe(false);
  expect(isSharedArticlePreviewKnowledgeBase("a/shared_article_study_preview_1")).toBe(true);
  expect(() => assertDatabaseStoreEnabled("a/1", "test")).toThrow(
    "Database store is not enabled for this knowledge base a/1 for test",
  );
});

test("the placeholder stands for the knowledge base of the window", () => {
  // Nothing is chosen and no user is provided yet, so the lookup falls through to "null", which an
  // address leaves out.
  expect(resolveKnowledgeBaseId(CURRENT_KNOWLEDGE_BASE)).toBe("null");
  expect(resolveKnowledgeBaseIdForURL(CURRENT_KNOWLEDGE_BASE)).toBeUndefined();
  const restore = provide(account, { userId: () => "userA" });
  expect(resolveKnowledgeBaseId(CURRENT_KNOWLEDGE_BASE)).toBe("userA");
  restore();
  expect(resolveKnowledgeBaseId("")).toBe("null");
});

test("databases and folders are named after their knowledge base", () => {
  // `undefined` falls back to "default". The text "null" equals the missing legacy user id once
  // both are strings, so it gets the legacy name.
  expect([getDatabaseName("abc"), getDatabaseName(undefined), getDatabaseName("null")]).toEqual([
    "kessaro-abc",
    "kessaro-default",
    "zivado",
  ]);
  expect(getKnowledgeBaseIdFromDatabaseName("kessaro-abc")).toBe("abc");

  // The first directory is a place of its own and is kept. The second ends like the usual folder
  // but lies under another home, so the usual folder replaces it.
  const localKnowledgeBases = [
    { _id: "local-1", directory: "/data/one" },
    { _id: "local-3", directory: "/home/ada's old one/kessaro/kessaro-local-3" },
  ];
  const restores = [
    provide(desktopFolders, { home: () => "/home/ada", separator: "/" }),
    provide(knowledgeBaseLists, { synced: () => [], local: () => localKnowledgeBases }),
    provide(account, { userId: () => "userA" }),
  ];
  expect(getKnowledgeBaseFolderPath("kessaro-My KB/2")).toBe("/home/ada/kessaro/kessaro-My_KB_2");
  // On neither list: it has a folder because it is the account's own id.
  expect(getLocalKnowledgeBaseDirectory("userA")).toBe("/home/ada/kessaro/kessaro-userA");
  expect(getLocalKnowledgeBaseDirectory("local-1")).toBe("/data/one");
  expect(getLocalKnowledgeBaseDirectory("local-2")).toBeUndefined();
  expect(getLocalKnowledgeBaseDirectory("local-3")).toBe("/home/ada/kessaro/kessaro-local-3");
  for (const restore of restores) restore();
});

test("a program for trying out keeps its notes away from those of the usual one", async () => {
  vi.stubEnv("KESSARO_STAGING", "true");
  // Without the reset, the import below would return the modules already loaded at the top, with
  // the usual folder name.
  vi.resetModules();
  const folders = await import("./knowledge_base_folder.ts");
  vi.unstubAllEnvs();
  expect(folders.getKnowledgeBaseFolderPath("kessaro-local-1")).toBe("/kessaro-dev/kessaro-local-1");
});

test("new ids have the form by which ids are recognised", () => {
  expect(isDocumentId(generateId())).toBe(true);
});
