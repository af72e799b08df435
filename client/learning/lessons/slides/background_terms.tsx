/*
 * Lists the terms a lesson presupposes and has pages written for those the student ticks. A press
 * on "Next" groups the ticked terms into requests by section, starts them, and holds the player
 * back if at least one page is to be waited for. The wait ends when those pages have turned up in
 * the lesson or their requests have settled; an effect then moves the player to the first page
 * made, or simply onwards if there is none.
 */
import { type ReactElement, useEffect, useState } from "react";
import type { BackgroundTerm, LessonSlide } from "#client/records/lessons/lesson.ts";
import { getLessonSlideKey } from "#client/records/lessons/slide_keys.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { TenSecondProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { useActivity, useLessonInPlay, usePlayer, useTakeNext } from "../player/lesson_in_play.tsx";
import { showLessonErrorToast } from "../run/lesson_errors.ts";
import { LessonText } from "./lesson_text.tsx";

const EXPECTED_SECONDS = 15;

/** What the lesson takes for known. Terms that are ticked get a slide of their own, to which "Next" leads once it is written. */
export function BackgroundTerms({ slide }: { slide: LessonSlide }): ReactElement {
  const { lesson, trigger } = useLessonInPlay();
  const player = usePlayer();
  const terms = slide.backgroundKnowledgeData?.terms ?? [];
  // Ticks are kept under the slide's key. A term whose page exists shows as ticked and locked,
  // whether or not it is in this list.
  const [chosen, setChosen] = useActivity<readonly string[]>(`terms:${getLessonSlideKey(slide)}`, []);
  /** The terms that the lesson waits for, and whether all that was asked for has come, or failed. */
  const [waiting, setWaiting] = useState<{ termIds: readonly string[]; isOver?: boolean }>();
  const refresherOf = (id: string) => lesson.refreshersByTermId[id];

  // Answering true takes the press, so the player stays on this slide; false lets it go on as
  // usual.
  useTakeNext(true, () => {
    // Whoever presses once more does not want to wait.
    if (waiting) return false;
    // Terms that already have a page are left out, so coming back to this slide doesn't ask for
    // them again.
    const requests = requestsFor(terms.filter(({ id }) => chosen.includes(id) && !refresherOf(id)));
    // The requests run side by side. Each one catches its own error, so `Promise.all` below can't
    // reject, and one failed page doesn't end the wait for the others.
    const asked = requests.map(async (request) => {
      try {
        await trigger?.("backgroundRefresher", request);
      } catch (error) {
        const reason = translate("Explaining a term needs AI credits.");
        showLessonErrorToast(error, translate("The term could not be explained."), reason);
      }
    });
    // Requests marked `afterSection` are sent too, but not waited for. If there are no others, the
    // lesson goes on at once.
    const termIds = requests.flatMap((request) => (request.afterSection ? [] : request.termIds));
    if (termIds.length === 0) return false;
    setWaiting({ termIds });
    void Promise.all(asked.filter((_, i) => !requests[i].afterSection)).then(() => {
      // The lesson with what has come is to be there first.
      Tracker.flush();
      setWaiting({ termIds, isOver: true });
    });
    return true;
  });
  const made = waiting?.termIds.map(refresherOf);
  // Ready early if each awaited page has come, even before the requests settle. `isOver` covers
  // the case where some never will. `every` would be true for an empty list, but line by line
  // above, an empty `termIds` has already returned.
  const isReady = waiting?.isOver || made?.every(Boolean);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once
  useEffect(() => {
    if (!isReady) return;
    // In the order of `termIds`, not in the order of arrival. Pages that failed are undefined and
    // are passed over.
    const first = made?.find(Boolean);
    if (first) player?.goOnTo(first.blockId);
    else player?.goOn();
  }, [isReady]);

  return (
    <>
      {trigger && (
        <p className="text-ui zq-clr-content-secondary">
          {translate("Tick what you don't know yet, and the lesson explains it.")}
        </p>
      )}
      <ul className="flex flex-col gap-3 text-base">
        {terms.map(({ id, name, explanation }) => (
          <li key={id} className="flex gap-2">
            {trigger && (
              <Checkbox
                aria-label={translate("Explain “{{term}}” to me", { term: name })}
                checked={chosen.includes(id) || refresherOf(id) !== undefined}
                disabled={refresherOf(id) !== undefined || waiting !== undefined}
                onChange={(isChosen) => setChosen(isChosen ? [...chosen, id] : chosen.filter((each) => each !== id))}
              />
            )}
            <div>
              <p className="font-semibold">{name}</p>
              <LessonText>{explanation ?? ""}</LessonText>
            </div>
          </li>
        ))}
      </ul>
      {waiting && (
        <div role="status" className="flex flex-col gap-2 rounded-md px-4 py-3 zq-clr-background-tertiary">
          <p className="font-semibold text-ui">{translate("Writing a page on what you have ticked…")}</p>
          <p className="text-ui zq-clr-content-secondary">
            {translate("The lesson goes on there. Press “Next” once more to go on without it.")}
          </p>
          <TenSecondProgressBar noWrapper seconds={EXPECTED_SECONDS} />
        </div>
      )}
    </>
  );
}

/** One for each section, in the order in which it first appears. */
function requestsFor(terms: readonly BackgroundTerm[]) {
  // Terms a and c of section s1 and b of s2, listed as a, b, c, give two requests: s1 with a and
  // c, then s2 with b. A `Map` keeps the order of first insertion, and setting a key again doesn't
  // move it.
  const sections = new Map<string, BackgroundTerm[]>();
  for (const term of terms) sections.set(term.sectionKey, [...(sections.get(term.sectionKey) ?? []), term]);
  // The mode of a section's first term decides `afterSection` for the whole request, so terms of
  // one section are expected to share it.
  return [...sections].map(([sectionKey, ofSection]) => ({
    sectionKey,
    afterSection: ofSection[0].mode === "supporting",
    termIds: ofSection.map(({ id }) => id),
    expand: false,
  }));
}
