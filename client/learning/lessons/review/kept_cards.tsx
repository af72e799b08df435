import { useEffect, useRef } from "react";
import { z } from "zod";
import { failures } from "#client/runtime/needs.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { orAfter } from "#client/runtime/waiting/sleep.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { parseIfJson } from "#libs/shared/http_request.ts";
import { useLessonInPlay } from "../player/lesson_in_play.tsx";
import type { InteractiveLearnLessonStorage } from "../saved/lesson_storage.ts";
import { blocksWithoutCards, clustersToKeep, figuresToKeep } from "./kept_clusters.ts";
import { removeLessonCards, saveLessonCards } from "./saved_cards.ts";
import { saveOcclusionFigures } from "./saved_figures.ts";

const SAVED = "saved-cards";
const Saved = z.object({ generationId: z.string(), blockIds: z.array(z.string()) });
/** The pages of a source may be long in coming. */
const LONGEST_CLOSING_MS = 10_000;

/**
 * While the lesson is on screen, what was learnt becomes cards. Each once: one that somebody removes stays away. Who turns them off for a
 * slide that was learnt before has its cards taken back, or switched off.
 */
export function KeptCards({ storage }: { storage: InteractiveLearnLessonStorage }): null {
  const { lesson, pages, progress, reviews, source } = useLessonInPlay();
  const { generationId } = lesson;
  const clusters = clustersToKeep(lesson, progress);
  const figures = figuresToKeep(lesson, progress);
  const unwanted = blocksWithoutCards(lesson, progress);
  const names = [clusters.map(({ blockId }) => blockId), figures.map(({ id }) => id), unwanted].join(";");
  const last = useRef<Promise<unknown>>(Promise.resolve());
  // biome-ignore lint/correctness/useExhaustiveDependencies: the names say when there are others
  useEffect(() => {
    const readSaved = () => {
      const stored = Saved.safeParse(parseIfJson(Tracker.nonreactive(() => storage.getItem(SAVED)) ?? "")).data;
      return stored?.generationId === generationId ? stored.blockIds : [];
    };
    const save = async () => {
      const known = readSaved();
      const [addedClusters, addedFigures] = [
        clusters.filter(({ blockId }) => !known.includes(blockId)),
        figures.filter(({ id }) => !known.includes(id)),
      ];
      const added = [...addedClusters.map(({ blockId }) => blockId), ...addedFigures.map(({ id }) => id)];
      const removed = unwanted.filter((blockId) => known.includes(blockId));
      if (added.length + removed.length === 0) return;
      if (removed.length > 0) await removeLessonCards(source, generationId, removed);
      await saveLessonCards(source, generationId, addedClusters);
      await saveOcclusionFigures(source, pages, generationId, addedFigures);
      // What another window has saved meanwhile counts too.
      const others = readSaved().filter((blockId) => !removed.includes(blockId));
      const blockIds = [...new Set([...others, ...added])];
      storage.setItem(SAVED, JSON.stringify({ generationId, blockIds }));
      await reviews?.flush();
    };
    // One after the other: each goes by what the one before it has left.
    const saving = last.current
      .then(save)
      .catch((error) => failures().report(error, "Saving the cards of a lesson failed"));
    // Whoever has learnt all of it may close the window at once, and never open the lesson again.
    const write = () => orAfter(LONGEST_CLOSING_MS, saving);
    last.current = saving.finally(unwrittenWork.add({ has: () => true, write }));
  }, [names, generationId, source, storage]);
  return null;
}
