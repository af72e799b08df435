import type { ReactElement } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { learningPlace } from "../../needs.ts";
import { nameOfSourceKind } from "../source_text/source_text.ts";
import { learnPdfPageGetState } from "../state/source_state.ts";
import { analyzeRest } from "./plan_runs.ts";
import { countSectionsLeft } from "./section_progress.ts";

/** A long source is worked through in parts. Who wants the rest first comes back when it is there. */
export async function areSectionsEnough(source: ZibObject): Promise<boolean> {
  const state = await learnPdfPageGetState(source._id);
  const analyzedSectionCount = state?.sectionOrder.length ?? 0;
  const remainingSectionCount = countSectionsLeft(state ?? {}, analyzedSectionCount);
  if (remainingSectionCount === 0) return true;
  const sourceFileName = nameOfSourceKind(source);
  const answer = await askAnalyzeRemainder({ analyzedSectionCount, remainingSectionCount, sourceFileName });
  if (answer === "analyze-remainder") {
    void analyzeRest(source);
    // There one sees how far it is, and is asked for what it needs to know.
    await learningPlace().open(source._id);
  }
  return answer === "use-current-sections";
}

interface AnalyzedPart {
  analyzedSectionCount: number;
  /** As it is expected. */
  remainingSectionCount: number;
  sourceFileName: string;
}

type Answer = "analyze-remainder" | "use-current-sections";

/** For what is about the whole source, while some of it has no sections yet. Nothing when the person wants neither. */
function askAnalyzeRemainder(part: AnalyzedPart): Promise<Answer | undefined> {
  return new Promise((resolve) => {
    const choose = (answer: Answer) => {
      resolve(answer);
      void closePopup();
    };
    setPopupContent(<AnalyzeRemainder {...part} onChoose={choose} />, {
      title: translate("Analyze the rest first?"),
      size: "sm",
      allowClickOutsideToCancel: true,
      allowCloseButtonToCancel: true,
      onClose: () => resolve(undefined),
    });
  });
}

function AnalyzeRemainder(props: AnalyzedPart & { onChoose(answer: Answer): void }): ReactElement {
  const { analyzedSectionCount, onChoose, remainingSectionCount, sourceFileName } = props;
  return (
    <div className="flex flex-col gap-4 text-ui">
      <p>
        {translate(
          "Only a part of this {{sourceFileName}} is analyzed so far: {{analyzedSectionCount, number}} of about {{sectionCount, number}} sections.",
          { analyzedSectionCount, sectionCount: analyzedSectionCount + remainingSectionCount, sourceFileName },
        )}
      </p>
      <div className="flex flex-wrap justify-end gap-2">
        <Button onClick={() => onChoose("use-current-sections")}>{translate("Use these sections")}</Button>
        <Button kind="primary" onClick={() => onChoose("analyze-remainder")}>
          {translate("Analyze the Rest")}
        </Button>
      </div>
    </div>
  );
}
