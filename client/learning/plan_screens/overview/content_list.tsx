/*
 * Draws a list of tick boxes for the files of an exam and the sections inside them. The sources
 * are loaded once for a given set of ids, then each one follows its own stored state and redraws
 * when that changes. Nothing chosen here is stored here: a tick goes out through onWish, and the
 * boxes are worked out again from the stored flags together with the wishes that the caller passes
 * back in.
 */
import type { ReactElement } from "react";
import type { ContentWish } from "#client/cards/needs.ts";
import { getLearningContentReactive } from "#client/model/payloads/learning_content.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { getAllSourcesOfProject } from "../../plan/state/project_sections.ts";
import {
  getLearnPdfSectionsInDocumentOrder,
  isLeftOutWith,
  mergeLearnPdfState,
} from "../../plan/state/source_state.ts";

const { LEARN_PDF_SKIP_LEARNING } = ZibFieldKeys;

interface ContentChoice {
  wishes: readonly ContentWish[];
  onWish(wish: ContentWish): void;
}

/** The files of an exam, with their sections: what is ticked is to be part of its plan. */
export function LearningContentList({
  deck,
  documentIds,
  ...choice
}: ContentChoice & { deck: ZibObject; documentIds: readonly string[] }): ReactElement {
  // The ids are joined to one string, so that a new array holding the same ids in the same order
  // does not load the sources again.
  const sources = useAsync(() => getAllSourcesOfProject(deck, documentIds), [deck, documentIds.join()]);
  // No value yet means still loading, while an empty array means the exam has no files, so the two
  // must be told apart.
  if (!sources) return <Spinner />;
  if (sources.length === 0) {
    return <p className="p-2 text-ui zq-clr-content-secondary">{translate("There are no files in this exam yet.")}</p>;
  }
  return (
    <ul className="flex flex-col gap-3 p-2">
      {sources.map((source) => (
        <SourceChoice key={source._id} source={source} {...choice} />
      ))}
    </ul>
  );
}

function SourceChoice({ onWish, source, wishes }: ContentChoice & { source: ZibObject }): ReactElement {
  const { _id: sourceId } = source;
  const { title, isSkipped, sections } = useReactive(
    () => {
      // The title, the skip flag and the plan are all read from this one value, with the source
      // that was passed in as the fallback.
      const zib = source.reactOnUpdates() ?? source;
      const state = mergeLearnPdfState(zib._id, zib);
      return {
        title: zib.getKeyAsString(),
        isSkipped: !!zib[LEARN_PDF_SKIP_LEARNING],
        sections: getLearnPdfSectionsInDocumentOrder(state, getLearningContentReactive(zib).sections),
      };
    },
    [source],
    "SourceChoice",
  );
  // A wish says what is left out and a tick says what is in, so the value is turned round here and
  // again in onChange. Sections are listed only while their file is ticked.
  const isWanted = !isLeftOutWith(wishes, isSkipped, sourceId);
  return (
    <li>
      <Checkbox label={title} checked={isWanted} onChange={(isOn) => onWish({ sourceId, isLeftOut: !isOn })} />
      {isWanted && sections.length > 0 && (
        <ul className="mt-1.5 ms-6 flex flex-col gap-1.5">
          {sections.map(({ sectionId, title: titleOfSection, dontWantToLearn }) => (
            <li key={sectionId}>
              <Checkbox
                label={titleOfSection}
                checked={!isLeftOutWith(wishes, !!dontWantToLearn, sourceId, sectionId)}
                onChange={(isOn) => onWish({ sourceId, sectionId, isLeftOut: !isOn })}
              />
            </li>
          ))}
        </ul>
      )}
    </li>
  );
}
