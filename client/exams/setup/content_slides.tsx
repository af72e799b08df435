/*
 * Asks in a series of slides which documents an exam covers, what it is called and on which day it
 * is. The slides keep no answers of their own: each reads `answers`, reports edits through
 * `change` and moves on with `next`. The table maps slide names to components, so its keys have to
 * match the names used for the order of slides. What is picked on the first slide also fills in
 * documents and a name, which the later slides then let the user adjust.
 */
import type { ReactElement } from "react";
import { getDaysFromToday } from "#client/cards/learning_days.ts";
import { getToday } from "#client/cards/learning_plan/weeks.ts";
import { translate } from "#client/runtime/translate.ts";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { DatePicker } from "#client/ui/pickers/date_picker.tsx";
import { formatRoundedCardCount } from "../card_count_text.ts";
import { defaultExamName, type ExamDocument } from "./exam_content.ts";
import { SlideFrame, SlideOption, type SlideProps, type SlideViews } from "./slide_frame.tsx";

/** What the exam is on, when it is, and what it is called. */
export const contentSlides: SlideViews = {
  content: ContentSlide,
  "content-select": DocumentsSlide,
  "content-lectures": LecturesSlide,
  "deck-name": NameSlide,
  "exam-date": ExamDateSlide,
  "folder-exam-name": FolderExamNameSlide,
};

/**
 * Offers the deck as a whole, some of its documents, or lectures. The last two appear only if
 * something of that kind was found. A deck that has an exam can't get another one as a whole, only
 * on a selection.
 */
function ContentSlide({ answers, change, deck, found, next }: SlideProps): ReactElement {
  const { allCards, documents, lectures } = found;
  const isFolder = deck.isExplicitFolder();
  const hasExam = !!deck.getExamDate();
  // Picking a kind starts with everything of that kind selected, so the next slide is for taking
  // away. For the deck as a whole the list stays empty.
  const choose = (content: typeof answers.content) => {
    const chosen = content === "single" ? [] : content === "lectures" ? lectures : documents;
    // A single document gives the exam its own name.
    const name = isFolder || content !== "single" ? defaultExamName(deck, content !== "single") : "";
    // Content, ids and name change in one go. Otherwise ids of lectures could remain after a
    // switch to documents, or a name that belongs to the former choice. Names and ticks the user
    // had edited are replaced as well.
    change({ content, documentIds: chosen.map(({ id }) => id), name });
  };
  // "single" may be the present answer although its option is disabled, so the button has to check
  // for that too.
  return (
    <SlideFrame
      title={translate("What content is on this exam?")}
      disabled={answers.content === "single" && hasExam}
      onContinue={next}
    >
      <SlideOption
        title={isFolder ? translate("Everything in This Folder") : translate("Only This Document")}
        description={
          hasExam
            ? translate("This folder already has an exam.")
            : isFolder
              ? undefined
              : translate("{{cardsInDoc, number}} total cards.", { cardsInDoc: allCards })
        }
        isChosen={answers.content === "single"}
        disabled={hasExam}
        onChoose={() => choose("single")}
      />
      {documents.length > 0 && (
        <SlideOption
          title={translate("Select Specific Documents")}
          isChosen={answers.content === "multiple"}
          onChoose={() => choose("multiple")}
        />
      )}
      {lectures.length > 0 && (
        <SlideOption
          title={translate("Select Lectures")}
          description={
            lectures.length === 1
              ? translate("1 lecture")
              : translate("{{count, number}} lectures", { count: lectures.length })
          }
          isChosen={answers.content === "lectures"}
          onChoose={() => choose("lectures")}
        />
      )}
    </SlideFrame>
  );
}

/**
 * For a new exam lectures have a slide of their own and are left out here. For an existing one
 * both kinds are in one list, documents first.
 */
function DocumentsSlide(props: SlideProps): ReactElement {
  const { documents, lectures } = props.found;
  // One that exists may be on either.
  const offered = props.isExisting ? [...documents, ...lectures] : documents;
  return <ChoiceOf documents={offered} title={translate("Which documents are on this exam?")} {...props} />;
}

function LecturesSlide(props: SlideProps): ReactElement {
  return <ChoiceOf documents={props.found.lectures} title={translate("Which lectures are on this exam?")} {...props} />;
}

interface ChoiceProps extends SlideProps {
  documents: readonly ExamDocument[];
  title: string;
}

/**
 * The list of checkboxes that both slides share. What is ticked is held as ids in the answers, not
 * in the list itself.
 */
function ChoiceOf({ answers, change, documents, next, title }: ChoiceProps): ReactElement {
  const { documentIds } = answers;
  // A ticked id goes to the end, so the ids are in the order of ticking and not that of the list:
  // with "a" and "b" chosen, unticking "a" and ticking it again gives "b", "a".
  const toggle = (id: string, isOn: boolean) =>
    change({ documentIds: isOn ? [...documentIds, id] : documentIds.filter((each) => each !== id) });
  // An exam on a selection needs at least one document, so the user can't go on with none.
  return (
    <SlideFrame title={title} disabled={documentIds.length === 0} onContinue={next}>
      <div className="flex max-h-[360px] w-[440px] max-w-full flex-col gap-3 overflow-y-auto rounded-md border p-4">
        {documents.map((document) => (
          <Checkbox
            key={document.id}
            checked={documentIds.includes(document.id)}
            onChange={(isOn) => toggle(document.id, isOn)}
            label={document.title}
            hint={formatRoundedCardCount(document.cards)}
            className="text-start"
          />
        ))}
      </div>
    </SlideFrame>
  );
}

/** When its slide comes, and not again when the user comes back from another window in the middle of the name. */
const selectName = (field: HTMLInputElement | null) => field?.select();

/**
 * `selectName` is defined outside the component, so React gets the same ref at each render and
 * calls it when the field appears and, with null, when it goes. A function written inline would
 * run again after every letter and select the text being typed.
 */
function NameSlide({ answers: { documentIds, name }, change, next }: SlideProps): ReactElement {
  const documentCount = documentIds.length;
  return (
    <SlideFrame
      title={translate("Name your exam")}
      subtitle={
        documentCount === 1
          ? translate("The selected document will be collected under this exam.")
          : translate("Your {{documentCount, number}} selected documents will be collected under this exam.", {
              documentCount,
            })
      }
      disabled={!name.trim()}
      onContinue={next}
    >
      <TextField
        data-autofocus
        aria-label={translate("Name your exam")}
        placeholder={translate("Exam 1")}
        className="w-[420px] max-w-full"
        value={name}
        ref={selectName}
        onChange={(text) => change({ name: text })}
      />
    </SlideFrame>
  );
}

/**
 * Differs from the other name slide in that it says nothing about collected documents. Here too a
 * name of spaces alone doesn't let the user go on.
 */
function FolderExamNameSlide({ answers: { name }, change, next }: SlideProps): ReactElement {
  const title = translate("What do you want to call this exam?");
  return (
    <SlideFrame title={title} disabled={!name.trim()} onContinue={next}>
      <TextField
        data-autofocus
        aria-label={title}
        className="w-[420px] max-w-full"
        value={name}
        ref={selectName}
        onChange={(text) => change({ name: text })}
      />
    </SlideFrame>
  );
}

/**
 * Undefined means that no day is chosen yet, and 0 means today. The checks below therefore compare
 * with undefined first and don't test for a falsy value.
 */
function ExamDateSlide({ answers: { examDate }, change, next }: SlideProps): ReactElement {
  const days = examDate && getDaysFromToday(examDate);
  const distance =
    days === undefined
      ? undefined
      : days === 0
        ? translate("Today")
        : days === 1
          ? translate("Tomorrow")
          : translate("{{daysFromNow, number}} days from now", { daysFromNow: days });
  // Until a day is chosen, a non-breaking space takes the place of the distance, so that the
  // subtitle isn't an empty text. The picker starts at today, and today itself is allowed.
  return (
    <SlideFrame
      title={translate("When is your exam?")}
      subtitle={distance ?? "\u00a0"}
      disabled={!examDate}
      onContinue={next}
    >
      <div className="rounded-lg border p-3">
        <DatePicker value={examDate} minDate={getToday()} onChange={(day) => change({ examDate: day })} />
      </div>
    </SlideFrame>
  );
}
