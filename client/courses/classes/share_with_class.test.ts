/*
 * Shares documents with a class while the server, the AI prompt, the toasts and the question to
 * the user are mocks, so the checks in between run for real. The mocks in `calls` and
 * `publishArticle` are shared by all tests. Before each test their calls are forgotten and their
 * usual answers are set again, so a test can change an answer for itself alone. What was shared or
 * refused is then read from the calls that the mocks got.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { DomainError } from "#libs/shared/domain_error.ts";
import { provide } from "#libs/shared/service.ts";
import { contentSharing } from "../needs.ts";
import { classesJoined } from "./class_platform.ts";
import { findClassWith, sharePlanWithClass, shareWithClass } from "./share_with_class.ts";

/**
 * `vi.mock` factories are lifted above the imports, so the mocks that they use must be hoisted
 * too, or they would be read before they exist.
 */
const calls = vi.hoisted(() => ({ api: vi.fn(), prompt: vi.fn(), error: vi.fn(), confirm: vi.fn() }));
vi.mock("#client/storage/backend/backend_request.ts", async (load) => ({
  ...(await load<object>()),
  callServerApi: calls.api,
}));
vi.mock("#client/ai_calls/calls/prompt_runner.ts", () => ({ runAIPromptCallAsync: calls.prompt }));
vi.mock("#client/settings/ai_features.ts", async (load) => ({
  ...(await load<object>()),
  enableAIFeatures: () => true,
}));
vi.mock("#client/ui/popups/toast.ts", () => ({ toast: { error: calls.error, success: vi.fn() } }));
vi.mock("#client/ui/popups/confirm_user.tsx", () => ({ confirmUser: calls.confirm }));
vi.mock("./class_folder.ts", () => ({ joinClassOnce: async () => {} }));
// Longer than the sample of 1000 words, so that the cut shows.
vi.mock("../files/text_of_source.ts", () => ({ textOfSource: async () => "word ".repeat(1500) }));

const publishArticle = vi.fn(async () => "article");
const documentWith = (privateNotes: number, isPrivate = false) =>
  ({
    createdAt: 1,
    getHasAncestorWithPrivatePowerup: () => isPrivate,
    hasPowerup: () => false,
    key: ["My  Notes"],
    getNumberOfPrivateChildrenAsync: async () => privateNotes,
    isLearningSourceFile: () => false,
  }) as unknown as ZibObject;

beforeEach(() => {
  // `mockClear` forgets calls but keeps implementations, which is why the answers that tests
  // replace are set again below.
  for (const each of [...Object.values(calls), publishArticle]) each.mockClear();
  provide(contentSharing, { publishArticle });
  const lectures = [{ _id: "l", items: [{ itemType: "article", itemId: "i", title: "Taken" }] }];
  const record = { _id: "c", institutionId: "s", className: "Biology", courseCode: "BIO 1", lectures };
  calls.api.mockImplementation(async (_path, { method }) => ({
    data: method === "POST" ? { _id: "lecture" } : record,
  }));
  // Neither "allow" nor "reject": the verdict fails to parse, `judgeFit` gives undefined, and
  // sharing goes on, since only a "reject" stops it.
  calls.prompt.mockResolvedValue({ output: '{"decision":"maybe"}' });
  calls.confirm.mockResolvedValue(false);
});

test("a document that fits becomes an article of the class, and AI sees its first thousand words", async () => {
  await shareWithClass(documentWith(0), "c");
  expect(calls.error).not.toHaveBeenCalled();
  expect(publishArticle).toHaveBeenCalledOnce();
  expect(calls.prompt.mock.calls[0]![0].args.contentSample.split(" ")).toHaveLength(1000);
  expect(calls.api).toHaveBeenCalledWith("/api/platform/classes/c/articles/article", expect.anything());
});

test("what does not fit, or is private, is not published", async () => {
  await shareWithClass(documentWith(2), "c");
  await shareWithClass(documentWith(0, true), "c");
  calls.prompt.mockResolvedValue({ output: '{"decision":"reject"}' });
  await shareWithClass(documentWith(0), "c");
  expect(publishArticle).not.toHaveBeenCalled();
  // Three refusals but one toast: a check that answers false ends without a message, and only the
  // "reject" comes with a text.
  expect(calls.error.mock.calls).toEqual([["This content does not look like a fit for BIO 1 Biology."]]);
});

test("a class that gets the study plan of notes gets its outline, and not the notes", async () => {
  const outline = { title: "My notes", sections: [] };
  // Replaces what `beforeEach` provided, as an outline is shared through `learningOutlineOf`.
  // `publishArticle` stays, to show that it isn't called.
  provide(contentSharing, { publishArticle, learningOutlineOf: async () => outline });
  expect(await sharePlanWithClass(documentWith(0, true), "c")).toBe("This is private, and can’t be shared.");
  expect(await sharePlanWithClass(documentWith(0), "c")).toBeUndefined();
  expect(publishArticle).not.toHaveBeenCalled();
  // The class is read through the same mock, so only the POST calls tell what was sent.
  const sent = calls.api.mock.calls.flatMap(([, { data, method }]) => (method === "POST" ? [data] : []));
  expect(sent).toEqual([expect.objectContaining(outline)]);
});

test("a shared document is found behind a class that is gone, and not given up where a class is out of reach", async () => {
  // The failing class comes first, so the search has to get past it to reach "c".
  vi.spyOn(classesJoined, "getNonReactive").mockReturnValue(["gone", "c"]);
  // Taken before it is replaced, so both rounds of `failWith` wrap the usual answer and not each
  // other.
  const answer = calls.api.getMockImplementation()!;
  const failWith = (status: number) =>
    calls.api.mockImplementation(async (path, options) => {
      if (path.includes("gone")) throw new DomainError(status, "error", "no answer");
      return answer(path, options);
    });
  // A 404 counts as a deleted class, so "other" is simply in none.
  failWith(404);
  expect([await findClassWith("i"), await findClassWith("other")]).toEqual(["c", undefined]);
  // With another status the error is kept until all classes were asked: "i" still turns up in "c",
  // but for "other" the error is thrown, as the item may be in the class that didn't answer.
  failWith(500);
  expect(await findClassWith("i")).toBe("c");
  await expect(findClassWith("other")).rejects.toThrow("no answer");
});
