/*
 * Opens a popup in which the student sets up a quiz on one section of a PDF. The form keeps the
 * coverage of topics in its own state, while the sheet inside it gathers the remaining choices.
 * When the student confirms, both are merged into one set of options and go to the caller's
 * onCreate, after the popup has closed.
 */
import { type ReactElement, useState } from "react";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import type { QuizGenerationOptions } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { SegmentedControl } from "#client/ui/controls/segmented_control.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { buildSectionQuizOutline, withDefaultQuizCoverage } from "../writing/quiz_outline.ts";
import { estimateQuizQuestionCounts } from "../writing/topic_coverage.ts";
import { PracticeExamQuestionStyleSheet, toQuizOptions } from "./practice_exam_sheet.tsx";

interface QuizSetupProps {
  section: LearnPdfSection;
  onCreate(options: QuizGenerationOptions): Promise<void>;
}

export function openSectionQuizSetup(section: LearnPdfSection, onCreate: QuizSetupProps["onCreate"]): void {
  setPopupContent(<SectionQuizSetup section={section} onCreate={onCreate} />, {
    "aria-label": titleOf(section),
    size: "md",
  });
}

const titleOf = ({ title }: LearnPdfSection) => translate("Quiz on {{sectionTitle}}", { sectionTitle: title });

/** What the quiz of a section is to ask. Who has mastered some of its topics may leave these out. */
function SectionQuizSetup({ section, onCreate }: QuizSetupProps): ReactElement {
  // The coverage that results when no options are given. It is where the state starts, and it also
  // decides whether the switch is shown: the two values are offered if it is "unfinished_only",
  // otherwise the coverage stays as it began.
  const usual = withDefaultQuizCoverage(section, {}).coverage;
  const [coverage, setCoverage] = useState(usual);
  // Built from the chosen coverage, not from the usual one, so the expected counts follow the
  // switch. Without an outline no counts are passed on.
  const outline = buildSectionQuizOutline(section, coverage);
  return (
    <div className="flex flex-col gap-5">
      {usual === "unfinished_only" && (
        <SegmentedControl
          theme="pill"
          aria-label={translate("Topics")}
          segments={[
            { value: "unfinished_only" as const, label: translate("Unfinished topics") },
            { value: "all_topics" as const, label: translate("All topics") },
          ]}
          value={coverage}
          onSelect={setCoverage}
        />
      )}
      <PracticeExamQuestionStyleSheet
        title={titleOf(section)}
        createLabel={translate("Create Quiz")}
        expectedCounts={outline && estimateQuizQuestionCounts(outline.scope)}
        onCancel={() => void closePopup()}
        onCreate={async (options) => {
          // The popup is gone before the quiz is begun, so this cannot close something that
          // onCreate opens.
          await closePopup();
          // The coverage stands last and so wins over one among the converted options.
          await onCreate({ ...toQuizOptions(options), coverage });
        }}
      />
    </div>
  );
}
