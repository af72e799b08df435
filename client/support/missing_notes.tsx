/*
 * Guides somebody who misses notes through two questions and four places to look. The answers live
 * in the component's state and, as a second copy, in a variable of the module, because opening one
 * of the suggested pages closes the popup. The second question unlocks after the first, and the
 * places appear once both are answered. Each place can be marked as tried, and the last button
 * turns answers and tried places into the text that the parent gets.
 */
import { type ReactElement, type ReactNode, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { SegmentedControl } from "#client/ui/controls/segmented_control.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { CheckIcon } from "#client/ui/icons/icons.ts";
import { surroundingWindow } from "#client/ui/needs.ts";
import { closePopup } from "#client/ui/popups/popup_hosts.ts";
import { AppVersion } from "#libs/shared/app_version.ts";
import { type MissingNotesAnswers, type MissingNotesStep, missingNotesText } from "./support_message.ts";

/** Looking for notes leads away from the guide. Whoever comes back goes on where they were. */
let remembered: MissingNotesAnswers = { tried: [] };

/** Where notes can be that somebody misses, step by step. When none has helped, support hears what was tried. */
export function MissingNotesGuide({ onWrite }: { onWrite(text: string): void }): ReactElement {
  // Begins with what an earlier opening left behind. The variable outlives the component, but not
  // a reload of the page.
  const [answers, setAnswers] = useState(remembered);
  // All changes must go through here, so that state and variable stay equal. Setting the state
  // alone would lose the change when the popup closes.
  const change = (changes: Partial<MissingNotesAnswers>) => {
    remembered = { ...answers, ...changes };
    setAnswers(remembered);
  };
  const { isSameDevice, contentType, handwrittenType, tried } = answers;
  // Handwriting needs a second answer: "handwritten" alone is not enough, "handwritten" with
  // "document" is, and "typed" or "images" count at once. Choosing a content type anew clears
  // handwrittenType, so no old answer lingers under another type.
  const isAnswered = contentType !== undefined && (contentType !== "handwritten" || handwrittenType !== undefined);
  // Gives a card its two props for one step. Steps are listed in the order in which they were
  // marked, and none twice, since the card hides its button once the step is tried.
  const stepOf = (step: MissingNotesStep) => ({
    tried: tried.includes(step),
    onMarkTried: () => change({ tried: [...tried, step] }),
  });
  // The repair tools are imported at the click, so the guide opens without loading them.
  const scan = useAsyncAction(async () => (await import("#client/model/repairs/repair_tools.ts")).checkOrphan(true));
  const write = () => {
    const { platform } = navigator;
    onWrite(missingNotesText(answers, { version: AppVersion, platform, knowledgeBaseId: currentKnowledgeBaseId() }));
  };
  // Both questions test against undefined, not for truth: "No" to the first is stored as false and
  // is an answer like "Yes".
  return (
    <div className="flex flex-col gap-3">
      <RecoveryQuestionCard
        number={1}
        question={translate("Did you write them on this device?")}
        answered={isSameDevice !== undefined}
      >
        <SegmentedControl
          theme="pill"
          segments={[
            { value: true, label: translate("Yes") },
            { value: false, label: translate("No") },
          ]}
          value={isSameDevice}
          onSelect={(value) => change({ isSameDevice: value })}
        />
      </RecoveryQuestionCard>
      <RecoveryQuestionCard
        number={2}
        question={translate("What is missing?")}
        answered={isAnswered}
        disabled={isSameDevice === undefined}
      >
        <SegmentedControl
          theme="pill"
          segments={[
            { value: "typed" as const, label: translate("Typed notes") },
            { value: "handwritten" as const, label: translate("Handwriting") },
            { value: "images" as const, label: translate("Images or PDFs") },
          ]}
          value={contentType}
          onSelect={(value) => change({ contentType: value, handwrittenType: undefined })}
        />
        {contentType === "handwritten" && (
          <SegmentedControl
            theme="pill"
            segments={[
              { value: "document" as const, label: translate("A whole document") },
              { value: "within_document" as const, label: translate("Something in a document") },
            ]}
            value={handwrittenType}
            onSelect={(value) => change({ handwrittenType: value })}
          />
        )}
      </RecoveryQuestionCard>
      {isAnswered && (
        <>
          <RecoveryStepCard number={3} title={translate("Look into the trash")} {...stepOf("complete trash")}>
            <OpenPage route="Trash">{translate("Open the Trash")}</OpenPage>
          </RecoveryStepCard>
          <RecoveryStepCard number={4} title={translate("Search for a word of them")} {...stepOf("search")}>
            <OpenPage route="Search">{translate("Open the Search")}</OpenPage>
          </RecoveryStepCard>
          <RecoveryStepCard
            number={5}
            title={translate("Look through what was edited last")}
            {...stepOf("recently edited")}
          >
            <OpenPage route="Notes">{translate("Open all notes")}</OpenPage>
          </RecoveryStepCard>
          <RecoveryStepCard number={6} title={translate("Find notes whose place is gone")} {...stepOf("orphan scan")}>
            <Button size="small" isLoading={scan.isLoading} onClick={() => void scan.run()}>
              {translate("Look for them")}
            </Button>
          </RecoveryStepCard>
          <Button kind="primary" className="self-end" onClick={write}>
            {translate("Write to support")}
          </Button>
        </>
      )}
    </div>
  );
}

/**
 * Opens a page by the name of its route, in the window around the guide.
 */
function OpenPage({ route, children }: { route: string; children: string }): ReactElement {
  const open = async () => {
    // Waits until the popup is closed before changing the page. The guide can go away here because
    // its answers are remembered.
    await closePopup();
    surroundingWindow().goToPath(surroundingWindow().pathForRouteName(route));
  };
  return (
    <Button size="small" onClick={() => void open()}>
      {children}
    </Button>
  );
}

interface QuestionCardProps {
  number: number;
  question: string;
  answered: boolean;
  /**
   * Set on the second question until the first has its answer.
   */
  disabled?: boolean;
  /** The controls for the answer. */
  children: ReactNode;
}

function RecoveryQuestionCard({ number, question, answered, disabled, children }: QuestionCardProps): ReactElement {
  // inert keeps clicks and keyboard focus away from everything inside, so the controls need no
  // disabled state of their own. The opacity only makes that visible.
  return (
    <section inert={disabled} className={`flex gap-3 ${disabled ? "opacity-50" : ""}`}>
      <NumberBadge number={number} isDone={answered} />
      <div className="flex min-w-0 flex-1 flex-col items-start gap-2">
        <h3 className="font-semibold">{question}</h3>
        {children}
      </div>
    </section>
  );
}

interface StepCardProps {
  number: number;
  title: string;
  tried: boolean;
  /**
   * Called at most once for a step, as the button for it goes away afterwards.
   */
  onMarkTried(): void;
  children: ReactNode;
}

/**
 * A tried step is struck through and gets a check mark, but its own control stays, so the place
 * can be looked at again. The card offers no way to take the mark back.
 */
function RecoveryStepCard({ number, title, tried, onMarkTried, children }: StepCardProps): ReactElement {
  return (
    <section className="flex gap-3">
      <NumberBadge number={number} isDone={tried} />
      <div className="flex min-w-0 flex-1 flex-col items-start gap-2">
        <h3 className={tried ? "line-through zq-clr-content-tertiary" : "font-semibold"}>{title}</h3>
        <div className="flex flex-wrap items-center gap-2">
          {children}
          {!tried && (
            <Button kind="quiet" size="small" onClick={onMarkTried}>
              {translate("Tried this, didn't work →")}
            </Button>
          )}
        </div>
      </div>
    </section>
  );
}

/**
 * Shows the number until the question or step is done, then a check mark. The number passes
 * through translate, so that it is formatted as a number of the user's language.
 */
function NumberBadge({ number, isDone }: { number: number; isDone: boolean }): ReactElement {
  return (
    <span
      className={`grid size-5 shrink-0 place-items-center rounded-full font-semibold text-xs ${isDone ? "bg-(--success-soft) text-(--success)" : "zq-clr-background-accent zq-clr-content-accent"}`}
    >
      {isDone ? <CheckIcon size={12} /> : translate("{{number, number}}", { number })}
    </span>
  );
}
