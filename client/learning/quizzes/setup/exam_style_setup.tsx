/*
 * Collects in a popup what a new practice quiz is to be like, then has it written. Most choices
 * live in one selection that is patched piece by piece; the section and its picked topics are kept
 * beside it and joined in when the quiz starts. ExamChoice gathers exam styles from several places
 * and reports the pressed one to the setup, which merges it into the selection. Starting closes
 * the popup first and then runs the writer for one section or for all.
 */
import { type ReactElement, useEffect, useRef, useState } from "react";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import type { QuizQuestionType } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { FileInput } from "#client/ui/controls/file_input.tsx";
import { SegmentedControl } from "#client/ui/controls/segmented_control.tsx";
import { Switch } from "#client/ui/controls/switch.tsx";
import { TextArea, TextField } from "#client/ui/controls/text_field.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ExamPadFilledIcon, SidebarSearchIcon } from "#client/ui/icons/icons.ts";
import { closePopup, setCloseQuestion, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { getQuizExamCatalog } from "../writing/exam_catalog.ts";
import { mayWriteQuiz } from "../writing/may_write_quiz.ts";
import { wordsFor } from "../writing/practice_exam_writer.ts";
import { questionCounts } from "../writing/quiz_options.ts";
import { runLearnPdfPracticeQuiz, runLearnPdfSectionQuiz } from "../writing/quiz_runner.ts";
import {
  buildQuizOptionsFromStyle,
  choiceOfClass,
  choiceOfEntry,
  firstSelection,
  type QuizSetupSelection,
  type QuizStyleChoice,
  searchQuizExamStyles,
  summarizeQuizSetupSelection,
  uploadQuizExampleExam,
  withChoice,
} from "./exam_styles.ts";
import { bulletKeysOfSelection, type QuizTopicSelection, topicsOfSections } from "./focus.ts";
import {
  QuestionStylePicker,
  QuizSetupFocusRow,
  QuizSetupMoreOptions,
  QuizSetupOptionRow,
  QuizSetupPill,
  QuizSetupSheet,
  QuizSetupUpdatedTag,
} from "./setup_controls.tsx";

/**
 * Stands for all sections in the scope control. No section may have this as its id, or choosing
 * everything would choose that section.
 */
const WHOLE = "all";

/** Asks what a new quiz on a source is to be like, writes it and opens it. `sectionId`: where it begins. */
export async function openQuizSetup(
  source: ZibObject,
  sections: readonly LearnPdfSection[],
  sectionId?: string,
): Promise<void> {
  // Without permission no popup opens and the promise simply resolves. It also resolves once the
  // popup is set, not when a quiz has been written.
  if (!(await mayWriteQuiz([source]))) return;
  setPopupContent(<ExamStyleQuizSetup source={source} sections={sections} sectionId={sectionId} />, {
    "aria-label": translate("New practice quiz"),
    size: "md",
    alignTop: true,
  });
}

interface ExamStyleQuizSetupProps {
  source: ZibObject;
  sections: readonly LearnPdfSection[];
  sectionId?: string;
}

function ExamStyleQuizSetup({ sections, source, ...props }: ExamStyleQuizSetupProps): ReactElement {
  const [selection, setSelection] = useState(firstSelection);
  // The prop gives only the starting value; later the state alone counts.
  const [sectionId, setSectionId] = useState(props.sectionId ?? WHOLE);
  const [focus, setFocus] = useState<QuizTopicSelection>();
  // Merges into the newest selection and not the rendered one, so two changes before the next
  // render both survive.
  const change = (patch: Partial<QuizSetupSelection>) => setSelection((before) => ({ ...before, ...patch }));
  const { formats, kind, questionTypes } = selection;
  // Changing to recall hides the fields of a realistic exam but keeps their values, so changing
  // back finds them as they were.
  const isRealistic = kind === "realistic";
  // Undefined for the whole source, and also for an id that is not among the sections. Both then
  // count as all sections, for the topics here and for the writing below.
  const section = sections.find((each) => each.sectionId === sectionId);
  const topics = topicsOfSections(section ? [section] : sections);
  // Takes the type out if it is there, else adds it: multiple choice alone becomes both after
  // pressing free response. The last one can be taken out too, which disables the start button.
  const toggleType = (type: QuizQuestionType) =>
    change({
      questionTypes: questionTypes.includes(type)
        ? questionTypes.filter((each) => each !== type)
        : [...questionTypes, type],
    });

  // What was written, or read from a former exam: pressing the choices again takes a moment only.
  const hasText = (selection.exampleText + selection.focusText).trim() !== "";
  // Depends on whether there is text, not on the text itself, so typing on does not set the
  // question again. Clearing both fields withdraws it, and blanks alone do not count as text.
  useEffect(() => {
    const question = hasText ? translate("Discard what you have chosen for this quiz?") : undefined;
    setCloseQuestion(question, undefined, { acceptButtonLabel: translate("Discard") });
  }, [hasText]);

  // The order matters. The options are built from the state of this render, the discard question
  // is withdrawn so that closing does not ask it, and writing begins only after the popup has
  // closed.
  const start = async () => {
    // Picked topics are turned into bullet keys with the topics of the present scope, the same
    // list that the picker shows.
    const options = buildQuizOptionsFromStyle({ ...selection, focusBulletKeys: bulletKeysOfSelection(focus, topics) });
    setCloseQuestion(undefined);
    await closePopup();
    if (section) await runLearnPdfSectionQuiz({ zib: source, section, options });
    else await runLearnPdfPracticeQuiz({ zib: source, sections, options });
  };

  // Starting needs at least one answer type, and for a realistic exam at least one question style
  // as well. For recall the styles are not checked, as their picker is hidden. Pressing a style by
  // hand also removes the tag that marks the styles as updated.
  return (
    <QuizSetupSheet
      icon={ExamPadFilledIcon}
      title={translate("New practice quiz")}
      footer={
        <>
          <span className="min-w-0 flex-1 truncate text-sm zq-clr-content-secondary">
            {summarizeQuizSetupSelection(selection)}
          </span>
          <Button onClick={() => void closePopup()}>{translate("Cancel")}</Button>
          <Button
            kind="primary"
            disabled={questionTypes.length === 0 || (isRealistic && formats.length === 0)}
            onClick={() => void start()}
          >
            {translate("Start quiz")}
          </Button>
        </>
      }
    >
      <SegmentedControl<QuizSetupSelection["kind"]>
        theme="pill"
        aria-label={translate("Questions")}
        value={kind}
        onSelect={(next) => change({ kind: next })}
        segments={[
          { value: "recall", label: translate("Recall") },
          { value: "realistic", label: translate("Like a real exam") },
        ]}
      />
      {isRealistic && (
        <>
          <ExamChoice
            source={source}
            chosen={selection.choice}
            onChoose={(choice) => setSelection((before) => withChoice(before, choice))}
          />
          <div className="flex flex-col gap-1.5">
            <span className="font-medium text-ui">
              {translate("Question styles")}
              {selection.areFormatsUpdated && <QuizSetupUpdatedTag />}
            </span>
            <QuestionStylePicker
              picked={formats}
              suggested={selection.choice?.formats ?? []}
              onToggle={(id) =>
                change({
                  formats: formats.includes(id) ? formats.filter((each) => each !== id) : [...formats, id],
                  areFormatsUpdated: false,
                })
              }
            />
          </div>
        </>
      )}
      <QuizSetupOptionRow label={translate("Answers")}>
        <span className="flex gap-1.5">
          <QuizSetupPill
            label={translate("Multiple Choice")}
            checked={questionTypes.includes("multiple_choice")}
            onToggle={() => toggleType("multiple_choice")}
          />
          <QuizSetupPill
            label={translate("Free Response")}
            checked={questionTypes.includes("free_response")}
            onToggle={() => toggleType("free_response")}
          />
        </span>
      </QuizSetupOptionRow>
      <QuizSetupOptionRow label={translate("How many questions?")}>
        <div className="w-max">
          <SegmentedControl
            theme="pill"
            aria-label={translate("How many questions?")}
            value={selection.questionCount}
            onSelect={(questionCount) => change({ questionCount })}
            segments={questionCounts.map((value) => ({ value: value as number, label: String(value) }))}
          />
        </div>
      </QuizSetupOptionRow>
      <QuizSetupFocusRow
        scope={{
          options: [
            { id: WHOLE, label: translate("Everything") },
            ...sections.map(({ sectionId: id, title }) => ({ id, label: title })),
          ],
          value: sectionId,
          wholeId: WHOLE,
          onChange(id) {
            setSectionId(id);
            // Picked topics belong to the scope they were picked in. After a change of section
            // they could name topics that are no longer listed, so the choice starts anew.
            setFocus(undefined);
          },
        }}
        topics={topics}
        selection={focus}
        onSelectionChange={setFocus}
        focusText={selection.focusText}
        onFocusTextChange={(focusText) => change({ focusText })}
      />
      <QuizSetupMoreOptions hint={translate("Difficulty, wording")}>
        {isRealistic && (
          <>
            <QuizSetupOptionRow label={translate("Difficulty")}>
              <div className="w-max">
                <SegmentedControl<QuizSetupSelection["difficulty"]>
                  theme="pill"
                  aria-label={translate("Difficulty")}
                  value={selection.difficulty}
                  onSelect={(difficulty) => change({ difficulty })}
                  segments={[
                    { value: "easier", label: translate("Easier") },
                    { value: "exam", label: translate("As in the exam") },
                    { value: "harder", label: translate("Harder") },
                  ]}
                />
              </div>
            </QuizSetupOptionRow>
            <TextArea
              label={translate("Questions of a former exam")}
              hint={translate("New questions will be like them.")}
              value={selection.exampleText}
              onChange={(exampleText) => change({ exampleText })}
            />
          </>
        )}
        <QuizSetupOptionRow label={translate("Simple English")}>
          <Switch
            aria-label={translate("Simple English")}
            checked={selection.simpleEnglish}
            onChange={(simpleEnglish) => change({ simpleEnglish })}
          />
        </QuizSetupOptionRow>
      </QuizSetupMoreOptions>
    </QuizSetupSheet>
  );
}

interface ExamChoiceProps {
  source: ZibObject;
  /**
   * Kept by the parent. The pill with the same key is shown as checked.
   */
  chosen: QuizStyleChoice | undefined;
  onChoose(choice: QuizStyleChoice): void;
}

/** Known exams, those that are found by name, and a former one from a file. */
function ExamChoice({ chosen, onChoose, source }: ExamChoiceProps): ReactElement {
  const [query, setQuery] = useState("");
  // Replaced as a whole by each successful search, whereas uploaded examples add up.
  const [found, setFound] = useState<readonly QuizStyleChoice[]>([]);
  const [error, setError] = useState("");
  const [isSearching, setSearching] = useState(false);
  // The number of the newest search. A ref, because a running search must read the present value
  // after its await, not that of the render it began in.
  const lastSearch = useRef(0);
  const ofClass = useReactive(() => choiceOfClass(source), [source], "choiceOfClass");
  // Kept in this component only, so the uploaded exams leave the list when the popup closes.
  const [examples, setExamples] = useState<readonly QuizStyleChoice[]>([]);
  const [isReading, setReading] = useState(false);
  const fileInput = useRef<HTMLInputElement>(null);
  // This is also the order of the pills: the one for the class, if there is one, then the catalog,
  // the search results and the uploaded exams.
  const choices = [...(ofClass ? [ofClass] : []), ...getQuizExamCatalog().map(choiceOfEntry), ...found, ...examples];
  const readExample = async (file: File) => {
    setReading(true);
    try {
      const choice = await uploadQuizExampleExam(source, file);
      // A choice with the same key is dropped first, so that uploading again moves it to the end
      // instead of listing it twice, where React needs distinct keys.
      setExamples((before) => [...before.filter(({ key }) => key !== choice.key), choice]);
      // An uploaded exam is chosen at once, without a further press. If reading fails this is
      // skipped and the earlier choice stays.
      onChoose(choice);
    } catch (failure) {
      reportErrorToSentry("Example exam upload failed", { extra: { error: failure } });
      toast.error(wordsFor(failure));
    }
    // Runs after success and failure alike, as the catch does not throw again; otherwise the
    // button would go on loading.
    setReading(false);
  };
  const search = async () => {
    // The search button is disabled for a blank query, but Enter in the text field gets here
    // without it.
    if (!query.trim()) return;
    // If search 1 is still running when Enter starts search 2, lastSearch is 2. Search 1 then
    // returns with own at 1, so its results are dropped and the loading state is left to search 2.
    const own = ++lastSearch.current;
    setSearching(true);
    // Only the old message goes. Earlier results stay in the list until new ones arrive, and
    // remain if the search fails.
    setError("");
    try {
      const choices = await searchQuizExamStyles(source, query.trim());
      if (own === lastSearch.current) setFound(choices);
    } catch (failure) {
      // Reported even for a search that was overtaken, while the message on screen is set by the
      // newest one only.
      reportErrorToSentry("Exam style search failed", { extra: { error: failure } });
      if (own === lastSearch.current) setError(messageOf(failure) || translate("Could not search for that exam."));
    }
    // An overtaken search must not end the loading state, because the newer one is still running.
    if (own === lastSearch.current) setSearching(false);
  };
  // Enter is ignored while an input method is composing, where it confirms characters and does not
  // ask for a search. The button for a former exam presses the file input through its ref, and the
  // one file picked goes to readExample.
  return (
    <div className="flex flex-col gap-2">
      <span className="font-medium text-ui">{translate("Exam")}</span>
      <div role="radiogroup" aria-label={translate("Exam")} className="flex flex-wrap gap-1.5">
        {choices.map((choice) => (
          <QuizSetupPill
            key={choice.key}
            isRadio
            label={choice.label}
            checked={choice.key === chosen?.key}
            onToggle={() => onChoose(choice)}
          />
        ))}
      </div>
      {chosen?.exampleZibIds && (
        <p className="text-sm zq-clr-content-secondary">{translate("We’ll copy their style")}</p>
      )}
      <div className="flex items-start gap-2">
        <TextField
          className="flex-1"
          icon={SidebarSearchIcon}
          aria-label={translate("Search for another exam")}
          placeholder={translate("Search for another exam")}
          value={query}
          error={error}
          onChange={setQuery}
          onKeyDown={({ key, nativeEvent }) => key === "Enter" && !nativeEvent.isComposing && void search()}
        />
        <Button isLoading={isSearching} disabled={!query.trim()} onClick={() => void search()}>
          {translate("Search")}
        </Button>
        <Button isLoading={isReading} onClick={() => fileInput.current?.click()}>
          {translate("Use a former exam…")}
        </Button>
        <FileInput
          ref={fileInput}
          accept=".pdf,.html,.htm,.txt,.md,text/plain,text/html"
          multiple={false}
          data-test="example-exam-file"
          onFiles={([file]) => void readExample(file!)}
        />
      </div>
    </div>
  );
}
