import { useEffect } from "react";
import { z } from "zod";
import type { LessonCardCluster } from "#client/records/lessons/lesson.ts";
import { failures } from "#client/runtime/needs.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { parseIfJson } from "#libs/shared/http_request.ts";
import { useLessonInPlay } from "../player/lesson_in_play.tsx";
import type { InteractiveLearnLessonStorage } from "../saved/lesson_storage.ts";
import { clustersToKeep } from "./kept_clusters.ts";
import { saveLessonCards } from "./saved_cards.ts";

const SAVED = "saved-cards";
const Saved = z.object({ generationId: z.string(), blockIds: z.array(z.string()) });

/** While the lesson is on screen, what was learnt becomes cards. Each once: one that somebody removes stays away. */
export function KeptCards({ storage }: { storage: InteractiveLearnLessonStorage }): null {
  const { lesson, progress, source } = useLessonInPlay();
  const { generationId } = lesson;
  const clusters = clustersToKeep(lesson, progress);
  const names = clusters.map(({ blockId }) => blockId).join();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the names say when there are others
  useEffect(() => {
    const stored = Saved.safeParse(parseIfJson(Tracker.nonreactive(() => storage.getItem(SAVED)) ?? "")).data;
    const blockIds = stored?.generationId === generationId ? stored.blockIds : [];
    const added = clusters.filter((cluster: LessonCardCluster) => !blockIds.includes(cluster.blockId));
    if (added.length === 0) return;
    saveLessonCards(source, generationId, added).then(
      () => {
        const all = [...blockIds, ...added.map(({ blockId }) => blockId)];
        storage.setItem(SAVED, JSON.stringify({ generationId, blockIds: all }));
      },
      (error) => failures().report(error, "Saving the cards of a lesson failed"),
    );
  }, [names, generationId, source, storage]);
  return null;
}
