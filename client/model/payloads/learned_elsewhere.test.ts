/*
 * Checks how learning done on two devices apart is brought together. A table of cases hands an own
 * and a received record to withUnheardLearning and compares the change set that comes back, or its
 * absence where nothing may be added. Each change set is then fed back the other way and must
 * yield nothing. The last test takes the same joining through the collections of two users, who
 * stand in for the devices and pass documents by hand in a fixed order.
 */
import { expect, test } from "vitest";
import type { StoredDocument } from "#client/records/document_fields.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import type { ClientCollection } from "#client/storage/documents/client_collection.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { provide } from "#libs/shared/service.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { closeModels, openModel } from "../test_model.ts";
import { withUnheardLearning } from "./learned_elsewhere.ts";

const topic = (title: string, times: number[], quiz_mastery: string, subtopics: object[] = []) => ({
  ...{ title, quiz_mastery, subtopics },
  quiz_history: times.map((at) => ({ at, right: 1, wrong: 0 })),
});
/**
 * The tree is a nameless root over the one topic "Walls", so times and mastery are reached only
 * through the recursion into subtopics.
 */
const section = (progress: object, times: number[], mastery: string, more = {}) => ({
  learn_pdf_sections: {
    a: { sectionId: "a", progress, topicProgressTree: topic("", [], "", [topic("Walls", times, mastery)]), ...more },
  },
});
const quiz = (questions: object[], number = 1) => ({
  learn_pdf_exam_questions: { quiz: { attempt: { number }, questions } },
});
const asked = (question: string, more = {}) => ({ type: "multiple_choice", question, ...more });
const typed = (question: string, more = {}) => ({ type: "free_response", question, ...more });
const plan = (...sectionOrder: string[]) => ({
  learn_pdf_generation: { sectionOrder, consumedWordCount: sectionOrder.length },
});

// Rows hold the own record, the received one and the expected change. In the first, own quizzes at
// 1 and 9 meet received ones at 1 and 5: the one at 9 is unheard and also the last of all, so its
// got_right replaces got_wrong. In the row on answers, the question "new" is not carried over,
// only the answer to "2".
test.each<[string, object, object, object | undefined]>([
  [
    "what was read and quizzed, with the mastery of the last quiz",
    section({ didQuiz: true }, [1, 9], "got_right", { flashcardsDocZibId: "deck" }),
    section({ didOpenRead: true }, [1, 5], "got_wrong"),
    {
      "learn_pdf_sections.a": {
        progress: { didQuiz: true, didOpenRead: true },
        flashcardsDocZibId: "deck",
        topicProgressTree: {
          subtopics: [{ quiz_mastery: "got_right", quiz_history: [{ at: 1 }, { at: 5 }, { at: 9 }] }],
        },
      },
    },
  ],
  ["nothing that is there", section({}, [1], "got_wrong"), section({ didQuiz: true }, [1, 5], "got_right"), undefined],
  [
    "answers, each to its own question",
    quiz([asked("1"), asked("new"), asked("2", { selectedAnswerId: "a-2-wrong-0" })]),
    quiz([asked("1", { selectedAnswerId: "a-0-correct" }), asked("2"), asked("3")]),
    {
      "learn_pdf_exam_questions.quiz": {
        questions: [{ selectedAnswerId: "a-0-correct" }, { selectedAnswerId: "a-1-wrong-0" }, asked("3")],
      },
    },
  ],
  [
    "no answer of an earlier attempt",
    quiz([asked("1", { selectedAnswerId: "a-0-correct" })]),
    quiz([asked("1")], 2),
    undefined,
  ],
  ["no words that were deleted", quiz([typed("1", { freeResponseAnswer: "So" })]), quiz([typed("1")]), undefined],
  [
    "further sections of the same plan",
    plan("0-x-1", "0-x-2", "900-y-1"),
    plan("0-x-1", "0-x-2"),
    { learn_pdf_generation: { sectionOrder: ["0-x-1", "0-x-2", "900-y-1"], consumedWordCount: 3 } },
  ],
  ["no second sections of the same place", plan("0-x-1", "900-y-1"), plan("0-x-1", "900-z-1"), undefined],
  ["no sections of a plan that was replaced", plan("0-x-1", "900-y-1"), plan("0-z-1"), undefined],
  ["nothing of a quiz that was deleted", quiz([asked("1")]), { learn_pdf_exam_questions: { quiz: null } }, undefined],
])("the later record of another device gets what it lacks: %s", (_, own, received, expected) => {
  const kept = withUnheardLearning(own as StoredDocument, received as ChangeSet);
  if (!expected) return expect(kept).toBeUndefined();
  expect(kept).toMatchObject(expected);
  // The other device has all of it then, and answers nothing.
  const sent = Object.fromEntries(
    Object.entries(kept!).map(([path, value]) => {
      // Single records come under a dotted path, but the received side is nested, so
      // "learn_pdf_sections.a" is split into field and key. The plan has no key and stays whole.
      const [field, key] = path.split(".");
      return [field, key ? { [key]: value } : value];
    }),
  );
  expect(withUnheardLearning(received as StoredDocument, sent)).toBeUndefined();
});

test("two devices that learn from one source offline both come to have all of it", async () => {
  const server = await TestServer.start();
  try {
    const { createZib, flush, getZibCollection } = await openModel(server);
    const { learnedHere } = await import("./needs.ts");
    provide(learnedHere, { missingIn: withUnheardLearning });
    const { exchangedFields } = await import("#client/storage/documents/merging/document_merge.ts");
    const collections = ["userA", "userB"].map((owner) => getZibCollection(owner) as unknown as ClientCollection);
    const source = await createZib("userA", { _id: "pdf", key: ["Cells"] });
    const send = async (from: number) => {
      await sleep(2);
      // The ids come from the source of userA in both directions, so a holder that userB made
      // alone would not travel.
      const ids = ["pdf", ...source.childrenZibLazy().map(({ _id }) => _id)];
      const documents = await Promise.all(ids.map((id) => collections[from]!.findOneRawAsync(id)));
      // The clone keeps the two collections from sharing objects, and a document the sender lacks
      // is left out.
      const states = documents.flatMap((doc) => (doc ? { doc: structuredClone(exchangedFields(doc)) } : []));
      await collections[1 - from]!.mergeFromServer(states);
    };
    const learn = async (owner: string, id: string, progress: object) => {
      // The pause gives edits different stamps, so that it is clear which record is the later one.
      await sleep(2);
      const own = await getZibCollection(owner).findOneAsync("pdf");
      await own!.changeLearningContent(({ sections }) => {
        const before = sections.get(id) ?? ({ sectionId: id } as LearnPdfSection);
        sections.set(id, { ...before, progress: { ...before.progress, ...progress } as LearnPdfSection["progress"] });
      });
    };
    const progressOf = async (owner: string) =>
      (await (await getZibCollection(owner).findOneAsync("pdf"))!.getLearningContent()).sections.get("a.1")?.progress;
    // This empty edit creates the section and its holder. Sending it comes first because userB has
    // no source to edit before.
    await learn("userA", "a.1", {});
    await send(0);
    await learn("userA", "a.1", { didQuiz: true });
    await learn("userB", "a.1", { didOpenRead: true });
    // userA receives the later record and adds its own didQuiz to it; only the way back brings
    // both flags to userB.
    await send(1);
    await send(0);
    const all = { didQuiz: true, didOpenRead: true };
    expect([await progressOf("userA"), await progressOf("userB")]).toEqual([all, all]);
    await flush();
  } finally {
    await closeModels();
    await server.stop();
  }
});
