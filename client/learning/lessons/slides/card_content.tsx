/*
 * Renders the teaching part of a card and hides what would answer its questions while they are
 * being asked. `InlineCardContent` picks the blocks that are present and drops some of them for
 * the whole test; the numbered list is finer and uncovers its entries as results come in. Test
 * state is only read here, through the phase and the results by field id. Questions and answers
 * come from `fieldsOfCard`, and are matched to the card's items by field id.
 */
import { type ReactElement, useState } from "react";
import type { InlineCardData, LessonCardItem, NamedText } from "#client/records/lessons/lesson.ts";
import { translate } from "#client/runtime/translate.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { Button } from "#client/ui/controls/button.tsx";
import type { LessonCardTest } from "./asked_card.tsx";
import { fieldsOfCard } from "./card_fields.ts";
import { givesAway } from "./grade_answer.ts";
import { colourOf } from "./item_colours.ts";
import { LessonText } from "./lesson_text.tsx";

type TestProgress = Pick<LessonCardTest, "phase" | "resultsByFieldId">;

/** What a card teaches, apart from the slide's own text and figure. While it is asked, what would answer it is covered. */
export function InlineCardContent({ data, test }: { data: InlineCardData; test: TestProgress }): ReactElement {
  const { after, example, formula, framing, memoryAid, numbers, overview, prose, structure } = data;
  const items = structure?.items ?? [];
  // True for the whole test, even after some answers are in. The overview, formula, numbers,
  // memory aid and closing text come back together once the phase changes.
  const isCovered = test.phase === "testing";
  // A single thing without details is told by the text already.
  const showsItems = items.length > 1 || items.some(({ details }) => details.trim());
  // The prose, framing and example stay visible during the test. `empty:hidden` removes the
  // container when no block renders anything, so it leaves no gap.
  return (
    <div className="flex flex-col gap-4 text-base empty:hidden">
      <LessonText>{prose ?? ""}</LessonText>
      <LessonText className="zq-clr-content-secondary">{framing ?? ""}</LessonText>
      {overview && !isCovered && <OverviewRows rows={overview} />}
      {showsItems && <InlineCardNumberedList data={data} items={items} test={test} />}
      {formula && !isCovered && <InlineCardFormula formula={formula} />}
      {numbers && !isCovered && <NumberWhy numbers={numbers} numberCount={items.length} />}
      {memoryAid && !isCovered && <NumberHooks hooks={memoryAid.hooks} data={data} />}
      {!isCovered && <LessonText>{after ?? ""}</LessonText>}
      {example && <VariantExample example={example} />}
    </div>
  );
}

/** Each thing with the answer to its first question. Once that is asked, it is covered until the student has answered. */
function InlineCardNumberedList({
  data,
  items,
  test: { phase, resultsByFieldId },
}: {
  data: InlineCardData;
  items: readonly LessonCardItem[];
  test: TestProgress;
}): ReactElement {
  const fields = fieldsOfCard(data);
  // The questions that still need protecting. It is empty outside the test, so nothing is covered
  // then; with three fields and one answered, the other two remain.
  const asked = phase === "testing" ? fields.filter(({ id }) => !resultsByFieldId[id]) : [];
  // A rough guess from the card's own words: one "the" in a question or answer is enough. It keeps
  // English articles away from names in other languages. With it, "heart" becomes "The heart",
  // while "the aorta", "a valve" and "Aorta" stay as they are.
  const isEnglish = fields.some(({ question, answer }) => /\bthe\b/i.test(`${question} ${answer}`));
  return (
    <ol className="flex flex-col gap-3">
      {items.map((item, i) => {
        const isAsked = (id: string | undefined) => asked.some((field) => field.id === id);
        // The name is checked against all open answers, not just those of its own item, since it
        // could give away the answer to a question about another one.
        const isHidden = asked.some(({ answer }) => givesAway(item.name, answer));
        const first = fields.find(({ id }) => id === item.fields[0]?.id);
        // Left out where the name already says it, or the line would read like "Aorta: Aorta".
        const answer = first && !givesAway(item.name, first.answer) ? first.answer : undefined;
        // Name, answer and details are uncovered separately. The details wait until none of the
        // item's own questions is open, as they may bear on more than the first. Item names serve
        // as keys and must therefore differ within a card.
        return (
          <li key={item.name} className="flex gap-3">
            <span
              className="grid size-6 shrink-0 place-items-center rounded-full font-semibold text-sm"
              style={{ color: colourOf(i).ink, background: colourOf(i).fill }}
            >
              {i + 1}
            </span>
            <div className="min-w-0">
              <p>
                {isHidden ? (
                  <Covered />
                ) : (
                  <b className="font-semibold">
                    <LessonText inline>{isEnglish ? withArticle(item.name) : item.name}</LessonText>
                  </b>
                )}
                {answer && (
                  <>
                    {": "}
                    {isAsked(first?.id) ? <Covered /> : <LessonText inline>{answer}</LessonText>}
                  </>
                )}
              </p>
              {!item.fields.some(({ id }) => isAsked(id)) && <LessonText>{item.details}</LessonText>}
            </div>
          </li>
        );
      })}
    </ol>
  );
}

const Covered = () => <span className="zq-clr-content-tertiary">?</span>;

/** A name that begins with a capital letter stands as it is. */
const withArticle = (name: string) => (/^(?!an? |the )\p{Ll}/u.test(name) ? `The ${name}` : name);

function InlineCardFormula({ formula }: { formula: NonNullable<InlineCardData["formula"]> }): ReactElement {
  // The doubled backslash in the template yields a single one, so "a+b" is passed on as
  // "$$\displaystyle a+b$$". The `contents` wrappers let symbol and name sit directly in the two
  // grid columns, which lines up the names of all rows.
  return (
    <div className="flex flex-col items-center gap-2">
      <LessonText>{`$$\\displaystyle ${formula.latex}$$`}</LessonText>
      <dl className="grid grid-cols-[max-content_minmax(0,1fr)] gap-x-3 text-ui">
        {formula.terms.map(({ symbol, name }) => (
          <div key={symbol} className="contents">
            <dt>
              <LessonText inline>{`$${symbol}$`}</LessonText>
            </dt>
            <dd className="zq-clr-content-secondary">
              <LessonText inline>{name}</LessonText>
            </dd>
          </div>
        ))}
      </dl>
    </div>
  );
}

function NumberWhy({
  numbers: { why = "", alsoWrittenAs = [] },
  numberCount,
}: {
  numbers: NonNullable<InlineCardData["numbers"]>;
  numberCount: number;
}): ReactElement | null {
  // Other notations are shown for at most one item. With several, nothing would tell which of them
  // a form belongs to.
  const hasForms = numberCount <= 1 && alsoWrittenAs.length > 0;
  if (!why.trim() && !hasForms) return null;
  return (
    <div>
      <LessonText>{why}</LessonText>
      {hasForms && (
        <p className="mt-2 flex flex-wrap items-center gap-2 text-ui">
          <span className="zq-clr-content-secondary">{translate("Also written as")}</span>
          {alsoWrittenAs.map((form) => (
            <span key={form} className="rounded-full border px-2.5 py-0.5">
              <LessonText inline>{form}</LessonText>
            </span>
          ))}
        </p>
      )}
    </div>
  );
}

function NumberHooks({ hooks, data }: { hooks: readonly NamedText[]; data: InlineCardData }): ReactElement {
  const fields = fieldsOfCard(data);
  // Brings hook names and item names to a common form, because they may differ in markup and case:
  // "<b>Left</b> *Atrium* " becomes "left atrium".
  const plain = (name: string) =>
    name
      .replace(/<[^>]*>|[*_`]/g, "")
      .trim()
      .toLowerCase();
  // A hook is headed by the answer to its item's first question, that being what is to be
  // remembered. If no item matches, or it has no such field, the hook's own name is used.
  const answerOf = (name: string) => {
    const item = data.structure?.items.find((each) => plain(each.name) === plain(name));
    return fields.find(({ id }) => id === item?.fields[0]?.id)?.answer ?? name;
  };
  return (
    <div>
      <p className="mb-1 font-semibold text-ui">{translate("How to remember")}</p>
      <dl className="grid gap-x-4 gap-y-1 sm:grid-cols-[max-content_minmax(0,1fr)]">
        {hooks.map(({ name, text }) => (
          <div key={name} className="contents">
            <dt className="font-semibold">
              <LessonText inline>{answerOf(name)}</LessonText>
            </dt>
            <dd>
              <LessonText inline>{text}</LessonText>
            </dd>
          </div>
        ))}
      </dl>
    </div>
  );
}

function OverviewRows({ rows }: { rows: readonly NamedText[] }): ReactElement {
  // Rows take their colours by position, as the numbered list does, so the first row and the first
  // item match. Reordering one of the two lists alone would break that link.
  return (
    <div className="flex flex-col gap-2">
      {rows.map(({ name, text }, i) => (
        <div key={name} className="rounded-md px-3 py-2" style={{ background: colourOf(i).fill }}>
          <p className="font-semibold text-ui" style={{ color: colourOf(i).ink }}>
            {name}
          </p>
          <LessonText>{text}</LessonText>
        </div>
      ))}
    </div>
  );
}

function VariantExample({ example }: { example: NonNullable<InlineCardData["example"]> }): ReactElement {
  const [isOpen, setOpen] = useState(false);
  // Made anew at each render, so `!isOpen` negates the state that is on screen.
  const toggle = trackClick("activity", "VariantExample", "Interactive Learn Variant Example Toggle", () =>
    setOpen(!isOpen),
  );
  return (
    <div>
      <Button kind="quiet" size="small" aria-expanded={isOpen} onClick={toggle}>
        {translate("Example")}
      </Button>
      {isOpen && (
        <div className="mt-1 border-s-2 ps-3">
          <LessonText>{example.text}</LessonText>
          <LessonText className="zq-clr-content-secondary">{example.why ?? ""}</LessonText>
        </div>
      )}
    </div>
  );
}
