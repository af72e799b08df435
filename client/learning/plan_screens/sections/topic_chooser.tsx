/*
 * Shows a popup with the topics of one section as a checklist, where ticked means the topic will
 * be learned. The section's topic tree gives the first set of skipped paths, ticks change only a
 * local copy of it, and Save hands the whole set to the plan state. Until then nothing is stored,
 * so closing the popup drops the changes.
 */
import { type ReactElement, useState } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { describeSkippedTopicReason } from "../../plan/outline/skipped_topics.ts";
import { learnPdfPageSetSectionSkippedTopics } from "../../plan/state/plan_sections.ts";
import { getSkippedPaths, isUnderPath, pathsOfTopics, topicTreeOf } from "../../plan/state/topic_tree.ts";

interface TopicChooserProps {
  source: ZibObject;
  section: LearnPdfSection;
}

export function openTopicChooser(source: ZibObject, section: LearnPdfSection): void {
  const title = translate("Choose Topics");
  setPopupContent(<TopicChooser source={source} section={section} />, { title, size: "sm", forcePopup: true });
}

/** What is below a topic goes with it. */
function TopicChooser({ source, section }: TopicChooserProps): ReactElement {
  const tree = topicTreeOf(section);
  const [skipped, setSkipped] = useState<ReadonlySet<string>>(() => getSkippedPaths(tree));
  // Changes the entry of this path alone. Topics below keep their own entries, so ticking a parent
  // again brings back the choices made under it. A new Set is built because React ignores a state
  // value that is the same object.
  const toggle = (path: string) => {
    const others = [...skipped].filter((each) => each !== path);
    setSkipped(new Set(skipped.has(path) ? others : [...others, path]));
  };
  const save = async () => {
    closePopup();
    await learnPdfPageSetSectionSkippedTopics(source._id, section.sectionId, [...skipped], "sheet");
  };
  return (
    <div className="flex flex-col gap-4">
      <ul className="flex max-h-[50vh] flex-col gap-2 overflow-y-auto">
        {[...pathsOfTopics(tree)].map(([topic, path]) => {
          // Paths are joined by dots: for "2.0.1" this gives "2.0", and the row is indented by 40
          // pixels. A top-level path such as "2" gives an empty string, so its box is never
          // disabled.
          const above = path.split(".").slice(0, -1).join(".");
          const goesWithAbove = above !== "" && isUnderPath(above, skipped);
          return (
            <li key={path} style={{ paddingInlineStart: 20 * (path.split(".").length - 1) }}>
              <Checkbox
                label={topic.title}
                hint={topic.skipped && skipped.has(path) && describeSkippedTopicReason(topic)}
                checked={!goesWithAbove && !skipped.has(path)}
                disabled={goesWithAbove}
                onChange={() => toggle(path)}
              />
            </li>
          );
        })}
      </ul>
      <Button kind="primary" className="self-end" onClick={() => void save()}>
        {translate("Save")}
      </Button>
    </div>
  );
}
