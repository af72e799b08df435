/*
 * Saves six missed questions below one source in two calls at the same time, then reads the keys
 * of the cards that were made. The questions cover a stored picture, text that differs by its
 * picture alone, markup, a passage shared by a set and a picture from another host.
 */
import { expect, test } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import type { PracticeExamQuestion } from "#client/records/practice_exam.ts";
import { setCurrentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { normalizePracticeExamQuestions } from "../questions/exam_questions.ts";
import { saveMissedQuestionFlashcards } from "./missed_cards.ts";

test("cards of missed questions show the picture and the passage, and none is made twice", async () => {
  registerBuiltInPowerups([]);
  const source = (await openOutline("source"))("source");
  setCurrentKnowledgeBaseId(source.owner);
  const figure = "%LOCAL_FILE%leaf.png";
  const question = (text: string, more: Partial<PracticeExamQuestion> = {}): PracticeExamQuestion => ({
    ...{ type: "free_response", question: text, sample_answer: "A leaf" },
    ...more,
  });
  // Only the first question of the set is given the passage.
  const ofSet = (position: number, stimulus?: string) => ({ questionSet: { id: "set", position, stimulus } });
  const questions = [
    question(`What does the figure show?\n\n![Figure](${figure})`),
    question("What does the figure show?\n\n![Figure](%LOCAL_FILE%root.png)"),
    question("What is $x^2$ of **two**?"),
    question("Who eats it?", ofSet(0, "A caterpillar sits on a leaf.")),
    question("Why?", ofSet(1)),
    question("What is there?\n\n![A map](https://tracker.example/map.png)"),
  ];
  const exam = { learnPdfZibId: "source", questions };
  const missed = normalizePracticeExamQuestions(questions);
  const save = () => saveMissedQuestionFlashcards(exam, missed);
  // The calls take turns under a lock, so the second finds all six cards and adds none.
  expect(await Promise.all([save(), save()])).toEqual([6, 0]);
  const keys = source.childrenZibLazy().map(({ key }) => key);
  expect(keys[0]).toContainEqual(expect.objectContaining({ i: "i", url: figure }));
  // The fifth question has no passage of its own and gets it from the other member of its set.
  expect(source.childrenZibLazy()[4]!.getKeyAsString()).toMatch(/^A caterpillar sits on a leaf\.\s+Why\?$/);
  expect(JSON.stringify(keys)).not.toContain("tracker.example");
});
