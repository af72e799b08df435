/*
 * Draws fixed scenes of study material from the parts in sketch_parts.tsx: a source with an arrow
 * down to what comes of it, or a menu, a list or a question. Each exported picture lays its
 * content on a Stage, whose hue sets the ground, and stacks Paper boxes there. The words and
 * numbers are literals or props and do not pass through translate. There is no state and no event
 * handler, so whatever looks like a button, a tick box or a text cursor is plain markup. The font
 * import supplies the handwriting in PhotoToNotes.
 */
import "@fontsource/patrick-hand/latin-400.css";
import type { ReactElement, ReactNode } from "react";
import { CheckMark } from "#client/ui/controls/checkbox.tsx";
import {
  ArrowDownIcon,
  BottomMenuDocumentIcon,
  BottomMenuFolderIcon,
  LayersIcon,
  PasteIcon,
  QuizQuestionmarkIcon,
  RecordLectureIcon,
  ScanIcon,
  SidebarSearchIcon,
  TextDocumentIcon,
  TwoPersonsIcon,
  UploadIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import {
  Badge,
  CardSketch,
  type Hue,
  OutlineLine,
  Paper,
  RoundPlus,
  Stage,
  TextBar,
  tint,
  Words,
} from "./sketch_parts.tsx";

/**
 * Heights in pixels, since React adds px to a bare number in a style. The highest is 46, which
 * still fits the row of 48 px (h-12 at a root size of 16 px) in Sound; a higher bar would stick
 * out above and below.
 */
const heights = [10, 18, 30, 22, 38, 26, 44, 32, 18, 28, 46, 34, 22, 40, 26, 14, 30, 42, 24, 36, 20, 12, 26, 16];

/**
 * The bars keep a width of 5 px and justify-between shares out the rest: on a row of 300 px, 24
 * bars take 120 px and the 23 gaps get about 7.8 px each. Some heights occur twice, so a height
 * could not serve as the key.
 */
function Sound({ hue }: { hue: Hue }): ReactElement {
  return (
    <div className="flex h-12 items-center justify-between">
      {heights.map((height, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: they never change
        <span key={index} className="w-[5px] rounded-full" style={{ height, background: `var(--hue-${hue})` }} />
      ))}
    </div>
  );
}

/**
 * Stage is a flex column, where the arrow would otherwise stand at the starting edge; self-center
 * brings it to the middle.
 */
const Down = () => <ArrowDownIcon size={20} className="shrink-0 self-center zq-clr-content-tertiary" />;

/**
 * The answer on the card is drawn from the sentence in Words, so the two have to be changed
 * together.
 */
export function LectureToCards(): ReactElement {
  return (
    <Stage hue="red">
      <Paper className="flex flex-col gap-3 p-4">
        <div className="flex items-center gap-2 font-medium text-ui">
          <span className="size-2.5 rounded-full bg-(--hue-red)" /> Economics 101
          <span className="ms-auto font-mono text-sm zq-clr-content-tertiary">42:17</span>
        </div>
        <Sound hue="red" />
        <Words>“… and when the price goes up, people usually buy less of it. That is the law of demand …”</Words>
      </Paper>
      <Down />
      <CardSketch question="What does the law of demand say?" answer="A higher price, and people buy less" />
    </Stage>
  );
}

/** Of what a camera sees. */
const corners = [
  "top-0 left-0 rounded-tl-md border-t-3 border-l-3",
  "top-0 right-0 rounded-tr-md border-t-3 border-r-3",
  "bottom-0 left-0 rounded-bl-md border-b-3 border-l-3",
  "bottom-0 right-0 rounded-br-md border-b-3 border-r-3",
];

/**
 * The corners are placed absolutely against the relative box around them, and its padding keeps
 * them clear of the note. They take their orange from the text colour of that box through
 * border-current, which is why the note has to set its own text colour again.
 */
export function PhotoToNotes(): ReactElement {
  return (
    <Stage hue="orange">
      <div className="relative mx-auto w-[76%] px-6 py-5 text-(--hue-orange)">
        {corners.map((corner) => (
          <span key={corner} className={`absolute size-6 border-current ${corner}`} />
        ))}
        <div
          className="flex -rotate-2 flex-col rounded-xs px-4 py-2.5 text-2xl leading-8 shadow-10 zq-clr-content-primary"
          style={{ background: tint("yellow", 14), fontFamily: '"Patrick Hand", cursive' }}
        >
          <span className="underline underline-offset-4">Volcanoes</span>
          <span>– shield: flat, wide</span>
          <span>– cone: steep!</span>
        </div>
      </div>
      <Down />
      <Paper className="flex flex-col gap-2.5 p-4">
        <span className="font-semibold text-base">Volcanoes</span>
        <OutlineLine>Shield: flat, wide</OutlineLine>
        <OutlineLine>Cone: steep</OutlineLine>
      </Paper>
    </Stage>
  );
}

/**
 * The widths of the two bars are shares of the column beside the badge, not of the whole paper,
 * because flex-1 gives that column what the badge leaves over.
 */
export function PdfToCards(): ReactElement {
  return (
    <Stage hue="blue">
      <Paper className="flex items-center gap-3 p-4">
        <Badge icon={TextDocumentIcon} hue="red" size={44} />
        <div className="flex flex-1 flex-col gap-2">
          <span className="font-medium text-md">Anatomy, chapter 7.pdf</span>
          <TextBar width="100%" />
          <TextBar width="70%" />
        </div>
      </Paper>
      <Down />
      <div className="grid grid-cols-2 gap-3">
        <Made icon={LayersIcon} hue="blue" number="48" name="flashcards" />
        <Made icon={QuizQuestionmarkIcon} hue="purple" number="6" name="quizzes" />
      </div>
      <CardSketch question="How many bones has a hand?" answer="27" />
    </Stage>
  );
}

/**
 * The number is text and is shown as it comes, so any formatting is up to the caller. Badge draws
 * its icon at 0.55 of its size, here 36 × 0.55 = 19.8 px.
 */
function Made({ hue, icon, name, number }: { hue: Hue; icon: Icon; name: string; number: string }): ReactElement {
  return (
    <Paper className="flex items-center gap-3 p-3.5">
      <Badge icon={icon} hue={hue} size={36} />
      <span className="flex flex-col">
        <b className="text-lg leading-5">{number}</b>
        <span className="text-sm zq-clr-content-secondary">{name}</span>
      </span>
    </Paper>
  );
}

/**
 * A key is at once the label in the menu, the React key and a permitted value of chosen. With
 * satisfies the entries are checked while the literal keys survive; a plain Record<string, …>
 * annotation would let chosen be any string. The order here is the order in the menu.
 */
const entries = {
  Record: { icon: RecordLectureIcon, hue: "red" },
  Capture: { icon: ScanIcon, hue: "orange" },
  Upload: { icon: UploadIcon, hue: "blue" },
} satisfies Record<string, { icon: Icon; hue: Hue }>;

/** What the round button offers, and the entry that this slide is about. */
export function PlusMenuPicture({ chosen }: { chosen: keyof typeof entries }): ReactElement {
  // Three columns and six entries make two rows: Folder, Document, Record, then Capture, Upload,
  // Paste. With chosen = "Capture" the ground turns orange and Capture alone receives its hue;
  // Record and Upload receive undefined and look as muted as the three fixed entries.
  return (
    <Stage className="items-center pt-8" hue={entries[chosen].hue}>
      <Paper className="grid w-full grid-cols-3 gap-2 p-3">
        <PlusEntry icon={BottomMenuFolderIcon} label="Folder" />
        <PlusEntry icon={BottomMenuDocumentIcon} label="Document" />
        {Object.entries(entries).map(([label, { icon, hue }]) => (
          <PlusEntry key={label} icon={icon} label={label} hue={label === chosen ? hue : undefined} />
        ))}
        <PlusEntry icon={PasteIcon} label="Paste" />
      </Paper>
      <div className="mt-1 flex w-full items-center justify-center border-t pt-4">
        <RoundPlus size={56} />
      </div>
    </Stage>
  );
}

/**
 * There is no separate flag for the chosen entry: having a hue is what marks it, in the style as
 * well as in the weight of the text.
 */
function PlusEntry({ hue, icon: EntryIcon, label }: { hue?: Hue; icon: Icon; label: string }): ReactElement {
  // Without a hue this is undefined and React sets no style. An outline, unlike a border, takes up
  // no room, so marking an entry does not push the others aside.
  const chosen = hue && {
    background: tint(hue, 12),
    outline: `2px solid var(--hue-${hue})`,
    color: `var(--hue-${hue})`,
  };
  return (
    <span
      className={`flex flex-col items-center gap-2 rounded-md py-3.5 text-ui ${hue ? "font-semibold" : "zq-clr-content-tertiary"}`}
      style={chosen}
    >
      <EntryIcon size={28} />
      {label}
    </span>
  );
}

/**
 * The name is also the React key in SharedCourses, so no two courses may share one.
 */
const courses: readonly [name: string, content: string, hue: Hue][] = [
  ["Organic Chemistry", "320 flashcards", "purple"],
  ["Intro to Psychology", "185 flashcards", "orange"],
  ["World History", "410 flashcards", "green"],
  ["Microeconomics", "96 flashcards", "blue"],
];

/**
 * Badge is given no size and falls back to 40 px, with an icon of 22 px.
 */
export function SharedCourses(): ReactElement {
  return (
    <Stage hue="purple">
      {courses.map(([name, content, hue]) => (
        <Paper key={name} className="flex items-center gap-3 p-3">
          <Badge icon={TwoPersonsIcon} hue={hue} />
          <span className="flex flex-col">
            <span className="font-medium text-md">{name}</span>
            <span className="text-sm zq-clr-content-tertiary">{content}</span>
          </span>
        </Paper>
      ))}
    </Stage>
  );
}

/**
 * The thin span is the text cursor. The gap of the row would put it 12 px behind the typed
 * letters; the negative margin takes back 10 of them and leaves 2.
 */
export function CourseSearch(): ReactElement {
  return (
    <Stage hue="purple">
      <Paper className="flex h-12 items-center gap-3 px-4 text-base">
        <SidebarSearchIcon size={20} className="zq-clr-content-tertiary" />
        organic ch
        <span className="-ms-2.5 h-5 w-px bg-(--content-accent)" />
      </Paper>
      <Found name="Organic Chemistry" isAdded />
      <Found name="Organic Chemistry II" />
      <Found name="Organic chess openings" />
    </Stage>
  );
}

/**
 * Leaving isAdded out counts as not added: the pill then reads "Add" and has no check mark.
 */
function Found({ isAdded, name }: { isAdded?: boolean; name: string }): ReactElement {
  return (
    <Paper className="flex items-center gap-2 px-4 py-3.5 text-md">
      <span className="font-medium">{name}</span>
      <span
        className={`ms-auto flex items-center gap-1 rounded-full px-3 py-1 font-medium text-sm ${isAdded ? "zq-clr-background-success zq-clr-content-success" : "zq-clr-background-accent zq-clr-content-accent"}`}
      >
        {isAdded && <CheckMark />}
        {isAdded ? "Added" : "Add"}
      </span>
    </Paper>
  );
}

/**
 * Two cards are ticked and one is not, so both looks of Choice can be seen side by side.
 */
export function ChosenCards(): ReactElement {
  return (
    <Stage hue="blue">
      <Choice isChosen question="What is inertia?" answer="Resistance to a change of motion" />
      <Choice isChosen question="What is a force measured in?" answer="Newtons" />
      <Choice question="When was Newton born?" answer="1643" />
    </Stage>
  );
}

/**
 * What remains after isChosen, the question and the answer, goes on to CardSketch. The tick box
 * lies over the card, 14 px from its end and 20 px wide, 34 px together; pe-12 reserves 48 px
 * there so that long text does not run beneath it.
 */
function Choice({ isChosen, ...card }: { answer: string; isChosen?: boolean; question: string }): ReactElement {
  return (
    <div className={`relative rounded-md ${isChosen ? "outline-2 outline-(--content-accent)" : "opacity-70"}`}>
      <CardSketch {...card} className="pe-12" />
      <span
        className={`absolute end-3.5 top-3.5 grid size-5 place-items-center rounded-[6px] border-[1.5px] zq-clr-content-on-accent ${isChosen ? "border-transparent bg-(--content-accent)" : "border-(--border-control)"}`}
      >
        {isChosen && <CheckMark />}
      </span>
    </div>
  );
}

interface QuestionPictureProps {
  question: string;
  /**
   * Each answer is its own React key, so they must differ. The letters come from "ABC", which is
   * enough for three answers: index 3 would give undefined and an empty circle.
   */
  answers: readonly string[];
  /** The answer that is right. */
  right: number;
}

/**
 * The index in right counts from 0. With three answers and right = 1 the circles show A, a check
 * mark and C, as the letter B is replaced and not handed on. An index outside the list marks no
 * answer.
 */
export function QuestionPicture({ answers, question, right }: QuestionPictureProps): ReactElement {
  return (
    <Stage hue="green">
      <Paper className="flex flex-col gap-3 p-4">
        <span className="flex items-center gap-2 font-medium text-sm zq-clr-content-tertiary">
          <QuizQuestionmarkIcon size={16} /> 1 / 10
        </span>
        <span className="font-semibold text-lg">{question}</span>
        {answers.map((answer, index) => (
          <span
            key={answer}
            className={`flex items-center gap-3 rounded-md border px-3.5 py-2.5 text-md ${index === right ? "border-(--success) zq-clr-background-success" : ""}`}
          >
            <span
              className={`grid size-6 place-items-center rounded-full border font-medium text-sm ${index === right ? "border-transparent bg-(--success) zq-clr-content-on-accent" : ""}`}
            >
              {index === right ? <CheckMark /> : "ABC"[index]}
            </span>
            {answer}
          </span>
        ))}
      </Paper>
    </Stage>
  );
}

/** What a quiz can be made of, with a few words of it. */
export function SourcePicture({
  children,
  hue,
  icon,
  name,
}: {
  /**
   * Stands between the name and the grey bars, which look like the text going on, so a line or two
   * is enough.
   */
  children: ReactNode;
  hue: Hue;
  icon: Icon;
  name: string;
}): ReactElement {
  // The hue colours the ground and the badge of the source. The results below keep their own hues
  // and numbers whatever the source is.
  return (
    <Stage hue={hue}>
      <Paper className="flex flex-col gap-3 p-4">
        <span className="flex items-center gap-3 font-medium text-md">
          <Badge icon={icon} hue={hue} /> {name}
        </span>
        {children}
        <TextBar width="94%" />
        <TextBar width="100%" />
        <TextBar width="62%" />
      </Paper>
      <Down />
      <div className="grid grid-cols-2 gap-3">
        <Made icon={QuizQuestionmarkIcon} hue="green" number="10" name="questions" />
        <Made icon={LayersIcon} hue="blue" number="24" name="flashcards" />
      </div>
    </Stage>
  );
}
