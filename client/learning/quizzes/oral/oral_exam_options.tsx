/*
 * Shows a popup in which topics of a running oral exam are ticked on or off. The list is read
 * reactively from the sources, so a changed topic redraws it without any state of its own. A
 * change is first stored with the source and then passed on to the run as the bullets it must
 * leave out.
 */
import type { ReactElement } from "react";
import { getLearningContentReactive } from "#client/model/payloads/learning_content.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { translate } from "#client/runtime/translate.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { describeSkippedTopicReason } from "../../plan/outline/skipped_topics.ts";
import { bringTopicBack, skipTopics } from "../../plan/state/plan_sections.ts";
import { getLearnPdfSectionsInDocumentOrder, mergeLearnPdfState } from "../../plan/state/source_state.ts";
import { getSkippedPaths, isUnderPath, listTopics, type TopicEntry, topicTreeOf } from "../../plan/state/topic_tree.ts";
import type { OralExamMaterial } from "./oral_exam_calls.ts";
import type { OralExamRun } from "./oral_exam_run.ts";
import { findUnwantedBullets } from "./oral_exam_topics.ts";

interface OptionsProps {
  material: OralExamMaterial;
  run: OralExamRun;
}

export function openOralExamOptions(props: OptionsProps): void {
  setPopupContent(<OralExamOptionsSheet {...props} />, { title: translate("Topics of this exam"), size: "sm" });
}

/** What the exam asks about. A topic that goes is left out of quizzes too, until it is brought back. */
function OralExamOptionsSheet({ material, run }: OptionsProps): ReactElement {
  // With a section in the set-up, only that one is listed; without it, those of all sources.
  const { sectionId: wanted } = run.setup;
  const sections = useReactive(
    () =>
      material.sources.flatMap((source) => {
        const zib = source.reactOnUpdates() ?? source;
        const state = mergeLearnPdfState(zib._id, zib);
        return getLearnPdfSectionsInDocumentOrder(state, getLearningContentReactive(zib).sections)
          .filter(({ sectionId }) => !wanted || sectionId === wanted)
          .map((section) => ({ ...section, sourceId: zib._id }));
      }),
    [material, wanted],
    "OralExamOptionsSheet",
  );
  // The topic's own skipped flag decides the direction, not the new value of the checkbox. A topic
  // that is off only because of one above it has no flag, and its disabled box keeps it from
  // coming here.
  const toggle = async (sourceId: string, { sectionId }: LearnPdfSection, { path, topic }: TopicEntry) => {
    if (topic.skipped) await bringTopicBack(sourceId, sectionId, path);
    else await skipTopics(sourceId, sectionId, [path], "oral");
    // Must follow the awaited change, because the unwanted bullets are worked out anew from the
    // material. Asked earlier, the run could miss the topic just changed.
    run.leaveOut(await findUnwantedBullets(material));
  };
  return (
    <div className="flex max-h-[60vh] flex-col gap-4 overflow-y-auto">
      {sections.map(({ sourceId, ...section }) => {
        const tree = topicTreeOf(section);
        // If a topic is skipped and its child is not, both show as unticked, but only the upper
        // one can be clicked. Ticking it brings the child back too, unless the child lies under
        // another skipped topic.
        const skipped = getSkippedPaths(tree);
        return (
          <section key={`${sourceId} ${section.sectionId}`} className="flex flex-col gap-2">
            {sections.length > 1 && <h3 className="font-semibold text-ui">{section.title}</h3>}
            {listTopics(tree, { withSkipped: true }).map((entry) => (
              <Checkbox
                key={entry.path}
                label={entry.topic.title}
                hint={describeSkippedTopicReason(entry.topic)}
                checked={!isUnderPath(entry.path, skipped)}
                // It goes with the topic above it.
                disabled={!entry.topic.skipped && isUnderPath(entry.path, skipped)}
                onChange={trackClick("activity", "OralExamOptionsSheet", "Oral Exam Topic", () => {
                  void toggle(sourceId, section, entry);
                })}
              />
            ))}
          </section>
        );
      })}
    </div>
  );
}
