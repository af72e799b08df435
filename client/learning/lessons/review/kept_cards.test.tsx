/*
 * Renders KeptCards for an ended lesson with a save that hangs until the test lets it go, and
 * checks that the work counts as unwritten until then.
 */
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { readLesson } from "#client/records/lessons/lesson.ts";
import { noLessonProgress } from "#client/records/lessons/lesson_zib.ts";
import { lessonWithCards } from "#client/records/lessons/test_lesson.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { stubDocument } from "#client/ui/hooks/fake_document.ts";
import { LessonContext, type LessonInPlay } from "../player/lesson_in_play.tsx";
import type { InteractiveLearnLessonStorage } from "../saved/lesson_storage.ts";
import { KeptCards } from "./kept_cards.tsx";

/**
 * Mock factories are lifted above the other code of the module, so what they share with the test
 * has to be lifted too.
 */
const saving = vi.hoisted(() => ({ end: () => {} }));
vi.mock("./saved_cards.ts", () => ({
  saveLessonCards: () => new Promise<void>((resolve) => Object.assign(saving, { end: resolve })),
}));
vi.mock("./saved_figures.ts", () => ({ saveOcclusionFigures: async () => 0 }));

test("a window that is closed right after the last page stays until the cards are among the notes", async () => {
  stubDocument();
  const { lesson } = readLesson(lessonWithCards)!;
  // The cast leaves out pages, reviews and source: the first and last only reach the mocks, and
  // reviews is optional to the component.
  const inPlay = { lesson, progress: { ...noLessonProgress, ended: true } } as LessonInPlay;
  const setItem = vi.fn();
  const storage = { getItem: () => undefined, setItem } as unknown as InteractiveLearnLessonStorage;
  const root = createRoot(document.createElement("div"));
  // The async act lets the effect and its promise chain reach the mocked save. Before that, end
  // would still be the empty function.
  await act(async () =>
    root.render(
      <LessonContext value={inPlay}>
        <KeptCards storage={storage} />
      </LessonContext>,
    ),
  );
  expect(unwrittenWork.has()).toBe(true);
  // Begun but not awaited yet: the save it waits for ends only with the next line.
  const closing = unwrittenWork.write();
  saving.end();
  await closing;
  // The saved list is stored only after the cards are, and once.
  expect(setItem).toHaveBeenCalledOnce();
  expect(unwrittenWork.has()).toBe(false);
});
