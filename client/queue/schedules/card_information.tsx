/*
 * Fills a popup that explains one note: both sides as editors, its dates and counts, the kinds of
 * cards it makes, and a panel for its cards. The popup's component loads the cards, the scheduler
 * and the document's count together and shows a spinner until they have arrived. That load is a
 * snapshot, so the card types, the card in a panel, its cloze text and whether it is on screen are
 * read again in reactive hooks. The panels share the one scheduler that was loaded, and pass it on
 * with the card to `CardSchedulerData` when their history is open.
 */
import { type ReactElement, type ReactNode, useState } from "react";
import type { Card } from "#client/cards/card/card_object.ts";
import { masteryLevelNames } from "#client/cards/card/mastery_names.ts";
import { cardTypesInZib, isMultiLineCard } from "#client/cards/card_set/card_types.ts";
import { getGlobalSchedulerAsync } from "#client/cards/schedulers/scheduler_collection.ts";
import { schedulerOf } from "#client/cards/schedulers/scheduling_context.ts";
import { ZibSideEditor } from "#client/editor/note_views/zib_side_editor.tsx";
import { clozeIdsOfZib } from "#client/model/payloads/cover_clozes.ts";
import { toStringWithoutMedia } from "#client/model/rich_text/plain_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BACKWARD_CARD_TYPE, type CardType, FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import type { SchedulerConfig } from "#client/records/scheduler_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { SectionHeading } from "#client/ui/display/text.tsx";
import { dateWords, durationWords, relativeWords } from "#client/ui/display/time_words.ts";
import { useAsyncWithLoader } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ChevronDownIcon, ChevronUpIcon, InfoIcon } from "#client/ui/icons/icons.ts";
import { setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { answerOfFace, cardFace } from "../practice/card/card_text.ts";
import { CardSchedulerData, isBeingPractised } from "./card_schedule.tsx";
import { cardTypeName } from "./card_words.ts";

/** What a note is, which cards it makes, and why each comes back when it does. */
export function openZibInfoPopup(zib: ZibObject): void {
  setPopupContent(<ZibInformation zib={zib} />, { title: translate("Bullet Information"), size: "lg" });
}

/**
 * Takes the snapshot for the popup. The four requests do not need one another's results, so they
 * run side by side. When one of them fails, the whole load fails.
 */
async function loadCards(zib: ZibObject) {
  const [cards, scheduler, global, cardsInDocument] = await Promise.all([
    zib.getCards({ ignorePausing: true, includeDisabled: true }),
    schedulerOf(zib),
    getGlobalSchedulerAsync(zib.owner),
    // The graph counts them: a document may hold thousands of notes.
    zib.allCramItemsCount({ onlyDueCards: false }),
  ]);
  // Types that the note makes now come first, then those that are found only on existing cards,
  // such as that of a cloze since deleted from the text. The set drops repeats and keeps the first
  // place: made [forward, backward] and found [backward, a cloze id] give forward, backward, cloze
  // id.
  const types = [...new Set([...cardTypesInZib(zib), ...cards.map(({ cardType }) => cardType)])];
  // A scheduler counts as chosen when it carries an id other than the global one's. One without an
  // `_id` field is shown as the default. If there is no global scheduler, one that has an id
  // counts as chosen.
  const isChosen = "_id" in scheduler && (scheduler as { _id?: string })._id !== global?._id;
  // The order of the types decides that of the cards. `find` takes the first card of a type, and a
  // type without a card adds nothing, so a note can have "Yes" at a card type and still no panel
  // for it.
  return {
    cards: types.flatMap((type) => cards.find(({ cardType }) => cardType === type) ?? []),
    scheduler,
    schedulerName: isChosen ? scheduler.name || translate("Unnamed") : translate("Global Default"),
    cardsInDocument,
  };
}

function ZibInformation({ zib }: { zib: ZibObject }): ReactElement {
  // The dependency is the note, so another note starts another load. Edits to the same one do not
  // reload the cards.
  const { state } = useAsyncWithLoader(() => loadCards(zib), [zib]);
  // Read apart from the loaded data, so that Yes and No can follow what is typed in the editors of
  // this same popup. It stands above the spinner's return because React needs the same hooks on
  // each draw.
  const types = useReactive(() => cardTypesInZib(zib.reactOnUpdates() ?? zib), [zib], "cardTypes");
  if (!state) return <CenteredSpinner />;
  const { cards, cardsInDocument, scheduler, schedulerName } = state;
  const yesOrNo = (isMade: boolean) => (
    <span className={isMade ? "text-(--success)" : "zq-clr-content-tertiary"}>
      {isMade ? translate("Yes") : translate("No")}
    </span>
  );
  // For the count of cards, `??` puts a dash in place of null or undefined only. A document with 0
  // cards shows 0.
  return (
    <div className="flex flex-col gap-5 text-ui">
      <Section title={translate("Content")}>
        <Side zib={zib} side="key" title={translate("Front")} placeholder={translate("Unnamed Bullet")} />
        <Side zib={zib} side="value" title={translate("Back")} placeholder={translate("No Back Side")} />
      </Section>
      <Section title={translate("Details")}>
        <Fact name={translate("Created")}>{whenAndDate(zib.lastDocCreatedTime())}</Fact>
        <Fact name={translate("Last Updated")}>{whenAndDate(zib.lastDocUpdatedTime())}</Fact>
        <Fact name={translate("Cards in Document")}>{cardsInDocument ?? "—"}</Fact>
        <Fact name={translate("Lines below it")}>{zib.numDescendants()}</Fact>
      </Section>
      <Section title={translate("Card Generation")}>
        <Fact name={translate("Scheduler")}>{schedulerName}</Fact>
        <Fact name={translate("Forward Card")}>{yesOrNo(types.includes(FORWARD_CARD_TYPE))}</Fact>
        <Fact name={translate("Backward Card")}>{yesOrNo(types.includes(BACKWARD_CARD_TYPE))}</Fact>
      </Section>
      {cards.length > 0 && (
        <Section title={translate("Flashcards")}>
          {cards.map((card) => (
            <CardInfoPanel key={card._id} {...{ card, zib, scheduler }} />
          ))}
        </Section>
      )}
    </div>
  );
}

function Section({ title, children }: { title: string; children: ReactNode }): ReactElement {
  return (
    <section>
      <SectionHeading>{title}</SectionHeading>
      <div className="mt-2 flex flex-col gap-1.5">{children}</div>
    </section>
  );
}

function Fact({ name, children }: { name: string; children: ReactNode }): ReactElement {
  return (
    <div className="flex gap-4">
      <span className="w-40 shrink-0 zq-clr-content-tertiary">{name}</span>
      <span className="select-text">{children}</span>
    </div>
  );
}

/**
 * A time of 0 is treated like a missing one and reads "Never", not as a date in 1970.
 */
function whenAndDate(time: number | undefined): ReactNode {
  if (!time) return <i>{translate("Never")}</i>;
  return (
    <>
      {relativeWords(time)} <span className="zq-clr-content-tertiary">({dateWords(time)})</span>
    </>
  );
}

interface SideProps {
  zib: ZibObject;
  side: "key" | "value";
  title: string;
  placeholder: string;
}

/**
 * The label has the same fixed width as in `Fact`, so that the editors line up with the values of
 * the sections below.
 */
function Side({ zib, side, title, placeholder }: SideProps): ReactElement {
  return (
    <div className="flex items-baseline gap-4">
      <span className="w-40 shrink-0 zq-clr-content-tertiary">{title}</span>
      <ZibSideEditor
        zib={zib}
        side={side}
        placeholder={placeholder}
        singleLine
        className="min-w-0 flex-1 rounded-sm border px-2.5 py-1 focus-within:zq-clr-border-accent"
      />
    </div>
  );
}

interface PanelProps {
  card: Card;
  zib: ZibObject;
  /**
   * That of the note, and so the same one for its other cards.
   */
  scheduler: SchedulerConfig;
}

/**
 * The head with name and status, four figures, and a history that can be folded away. `card` is
 * the fresh one, `given` that of the load.
 */
function CardInfoPanel({ card: given, zib, scheduler }: PanelProps): ReactElement {
  // The card is looked up again, so that a practice while the popup is open can show here. If none
  // is found, the loaded one stays and the rest of the panel still has a card to read.
  const card = useReactive(() => given.refind() ?? given, [given], "card");
  const isOnScreen = useReactive(() => isBeingPractised(card._id), [card._id], "isBeingPractised");
  const clozeText = useReactive(() => clozeTextOf(zib.reactOnUpdates() ?? zib, card.cardType), [zib, card], "cloze");
  // Of a note with several lines, only the forward card gets the view with a schedule for single
  // lines.
  const isListCard = isMultiLineCard(zib) && card.cardType === FORWARD_CARD_TYPE;
  // List cards start unfolded. `useState` reads this on the first draw only: if the note gains
  // lines later, the panel stays as the user has it.
  const [isOpen, setOpen] = useState(isListCard);
  const { history } = card;
  // The default stands in for practices without a recorded time: 4000, none and 2500 add up to
  // 6500. Without it the sum would become NaN.
  const spent = history.reduce((sum, { responseTime = 0 }) => sum + responseTime, 0);
  const Chevron = isOpen ? ChevronUpIcon : ChevronDownIcon;
  // A new card gets an explanation where others have the date of their next practice. The last
  // condition asks for the history's length again, since a list card starts open even when it was
  // not practised yet and has no button to fold it.
  return (
    <div className="rounded-md border p-3.5">
      <div className="flex items-center gap-2">
        <span className="font-semibold">{cardTypeName(card.cardType, zib)}</span>
        {clozeText && <span className="min-w-0 truncate">({clozeText})</span>}
        <Status card={card} />
        {isOnScreen && (
          <Badge look="zq-clr-background-warning zq-clr-content-warning">{translate("In Progress")}</Badge>
        )}
        <span className="ms-auto zq-clr-content-tertiary">{translate("Mastery")}</span>
        <span className="font-semibold text-md">{masteryLevelNames()[card.masteryLevel()]}</span>
      </div>
      <div className="mt-3 grid grid-cols-4 gap-3 max-sm:grid-cols-2">
        {card.isNew() ? (
          <Figure label={translate("Next Practice")} value={<NewCard />} />
        ) : (
          <DateFigure label={translate("Next Practice")} time={card.activeNextTime} otherwise="—" />
        )}
        <DateFigure label={translate("Last Practiced")} time={card.lastRepetitionTime} otherwise={translate("Never")} />
        <Figure
          label={translate("Times Practiced")}
          value={history.length}
          below={history.length === 1 ? translate("practice session") : translate("practice sessions")}
        />
        <Figure label={translate("Time Spent")} value={spent > 0 ? durationWords(spent) : translate("None")} />
      </div>
      {history.length > 0 && (
        <button
          type="button"
          aria-expanded={isOpen}
          className="mt-3 flex w-full items-center justify-between rounded-sm px-2 py-1.5 font-medium zq-clr-background-secondary hover:zq-clr-background-tertiary"
          onClick={() => setOpen(!isOpen)}
        >
          {translate("Practice History ({{count, number}})", { count: history.length })}
          <Chevron size={16} />
        </button>
      )}
      {isOpen && history.length > 0 && <CardSchedulerData {...{ card, zib, scheduler, isListCard }} />}
    </div>
  );
}

/** Tells the clozes of a note apart. Nothing for other cards, and for what has no words. Reactive. */
function clozeTextOf(zib: ZibObject, cardType: CardType): string {
  // Beyond this line the card type is taken as the id of a cloze.
  if (cardType === FORWARD_CARD_TYPE || cardType === BACKWARD_CARD_TYPE) return "";
  // A card can outlast its cloze. This has to be checked before a face is built, because the text
  // has no such cloze left to take the answer from.
  if (!clozeIdsOfZib(zib).includes(cardType)) return translate("Deleted Cloze");
  return toStringWithoutMedia(answerOfFace(cardFace(zib, cardType)), { knowledgeBaseId: zib.owner }).trim();
}

function NewCard(): ReactElement {
  // The names of the setting and its place are translated by themselves and put into the sentence.
  // The result serves twice: as the tooltip, and as the label of the icon for screen readers.
  const label = translate(
    "New cards don't have a due date until the first time you practice them, but they appear in your queue immediately, subject to the limit on {{setting}} in {{place}}.",
    { setting: `“${translate("New cards a day")}”`, place: translate("Settings > Flashcards") },
  );
  return (
    <Tooltip label={label} openDelay={0} maxWidth={300}>
      <span className="inline-flex items-center gap-1">
        {translate("New")}
        <InfoIcon size={14} className="zq-clr-content-tertiary" aria-label={label} />
      </span>
    </Tooltip>
  );
}

function Status({ card }: { card: Card }): ReactElement {
  // The first match wins, and the order matters: a card that is both not yet learned and new shows
  // "Not Yet Learned", and a new one is not tested for being overdue.
  const [text, look] = card.notYetLearned
    ? [translate("Not Yet Learned"), "zq-clr-background-tertiary"]
    : card.isNew()
      ? [translate("New"), "zq-clr-background-accent zq-clr-content-accent"]
      : card.isStale()
        ? [translate("Overdue"), "bg-(--danger-soft) zq-clr-content-danger"]
        : [translate("Review"), "bg-(--success-soft) text-(--success)"];
  // The pairs are typed as plain string arrays, so the type checker cannot see that there is a
  // second entry. Each of the four branches gives one.
  return <Badge look={look!}>{text}</Badge>;
}

function Badge({ children, look }: { look: string; children: ReactNode }): ReactElement {
  return <span className={`rounded-full px-2 text-sm ${look}`}>{children}</span>;
}

/**
 * An empty `below` leaves out the third line altogether, which `DateFigure` uses when it has no
 * time.
 */
function Figure({ label, value, below }: { label: string; value: ReactNode; below?: string }): ReactElement {
  return (
    <div>
      <div className="text-sm zq-clr-content-tertiary">{label}</div>
      <div className="font-medium">{value}</div>
      {below && <div className="text-sm zq-clr-content-tertiary">{below}</div>}
    </div>
  );
}

/**
 * Null, undefined and 0 are all taken as no time: `otherwise` is shown, with no date under it.
 */
function DateFigure(props: { label: string; time: number | null | undefined; otherwise: string }): ReactElement {
  const { label, time, otherwise } = props;
  return <Figure label={label} value={time ? relativeWords(time) : otherwise} below={time ? dateWords(time) : ""} />;
}
