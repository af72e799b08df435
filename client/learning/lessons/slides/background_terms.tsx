import type { ReactElement } from "react";
import type { BackgroundTerm, LessonSlide } from "#client/records/lessons/lesson.ts";
import { getLessonSlideKey } from "#client/records/lessons/slide_keys.ts";
import { translate } from "#client/runtime/translate.ts";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { useActivity, useLessonInPlay, useTakeNext } from "../player/lesson_in_play.tsx";
import { showLessonErrorToast } from "../run/lesson_errors.ts";
import { LessonText } from "./lesson_text.tsx";

/** What the lesson takes for known. Terms that are ticked get a slide of their own. */
export function BackgroundTerms({ slide }: { slide: LessonSlide }): ReactElement {
  const { lesson, trigger } = useLessonInPlay();
  const terms = slide.backgroundKnowledgeData?.terms ?? [];
  const [chosen, setChosen] = useActivity<readonly string[]>(`terms:${getLessonSlideKey(slide)}`, []);
  const isMade = (id: string) => lesson.refreshersByTermId[id] !== undefined;
  useTakeNext(true, () => {
    const wanted = terms.filter(({ id }) => chosen.includes(id) && !isMade(id));
    for (const request of requestsFor(wanted)) {
      trigger?.("backgroundRefresher", request).catch((error) => {
        const reason = translate("Explaining a term needs AI credits.");
        showLessonErrorToast(error, translate("The term could not be explained."), reason);
      });
    }
    return false;
  });
  return (
    <ul className="flex flex-col gap-3 text-base">
      {terms.map(({ id, name, explanation }) => (
        <li key={id} className="flex gap-2">
          {trigger && (
            <Checkbox
              aria-label={translate("Explain “{{term}}” to me", { term: name })}
              checked={chosen.includes(id) || isMade(id)}
              disabled={isMade(id)}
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
  );
}

/** One for each section, in the order in which it first appears. */
function requestsFor(terms: readonly BackgroundTerm[]) {
  const sections = new Map<string, BackgroundTerm[]>();
  for (const term of terms) sections.set(term.sectionKey, [...(sections.get(term.sectionKey) ?? []), term]);
  return [...sections].map(([sectionKey, ofSection]) => ({
    sectionKey,
    afterSection: ofSection[0].mode === "supporting",
    termIds: ofSection.map(({ id }) => id),
    expand: false,
  }));
}
