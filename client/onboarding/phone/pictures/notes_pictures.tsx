/*
 * Draws still pictures for the slides from icons, styled boxes and the parts in sketch_parts. The
 * components take no answers and keep no state, so each looks the same every time; the sample text
 * is written out in place and doesn't pass through translate. Colour comes from a hue name, used
 * either as a CSS variable at full strength or through tint for a paler shade. Most pictures put
 * sheets of Paper on a Stage, while the phone and the devices are placed by hand in a box of their
 * own.
 */
import type { ReactElement } from "react";
import { CheckMark } from "#client/ui/controls/checkbox.tsx";
import {
  BrainIcon,
  ComputerIcon,
  FolderFilledIcon,
  IphoneIcon,
  LayersIcon,
  NotesIcon,
  OutlineBoltIcon,
  PuzzlePieceIcon,
  TextDocumentIcon,
} from "#client/ui/icons/icons.ts";
import { Badge, type Hue, OutlineLine, Paper, RoundPlus, Stage, TextBar, tint, Words } from "./sketch_parts.tsx";

/**
 * The circle runs from a paler green to the full one, and the mark takes its colour from the class
 * on the circle.
 */
export function GradientCheck(): ReactElement {
  return (
    <span
      className="grid size-16 place-items-center rounded-full zq-clr-content-on-accent"
      style={{ background: `linear-gradient(150deg, ${tint("green", 70)}, var(--hue-green))` }}
    >
      <CheckMark size={34} />
    </span>
  );
}

/** The phone in the middle, and what it stays in touch with. */
export function ConnectedPhone(): ReactElement {
  // The viewBox has the size of the box, 330 by 250, so the path can be read in pixels. The phone
  // is centred by its numbers: 107 + 116 + 107 = 330 across and 10 + 230 + 10 = 250 down. The
  // dashed lines start at x 44 and end at 288, inside the two tiles, and pass through x 165 behind
  // the phone. The phone has to come after the drawing in the markup to be painted over them.
  // Changing one size means working out the others again.
  return (
    <div className="relative mx-auto h-[250px] w-[330px]">
      <svg aria-hidden className="absolute inset-0" viewBox="0 0 330 250" fill="none">
        <path
          d="M44 120C70 40 120 60 165 60S262 34 288 116M44 140C74 226 126 196 165 196S254 222 288 140"
          stroke="var(--hue-blue)"
          strokeWidth="1.5"
          strokeDasharray="5 6"
          opacity="0.55"
        />
      </svg>
      <Tile className="top-[92px] left-0" hue="purple">
        <BrainIcon size={38} />
      </Tile>
      <Tile className="top-[92px] right-0" hue="orange">
        <PuzzlePieceIcon size={38} />
      </Tile>
      <div className="absolute top-[10px] left-[107px] flex h-[230px] w-[116px] flex-col gap-2 rounded-[22px] border-[5px] border-(--content-primary) zq-clr-background-primary p-2.5 pt-4 shadow-50">
        <span className="mb-1 grid size-9 place-items-center self-center rounded-sm bg-(--content-accent) font-bold text-lg zq-clr-content-on-accent">
          K
        </span>
        <TextBar width="80%" />
        <TextBar width="60%" />
        <Paper className="mt-1 flex flex-col gap-1.5 p-2">
          <TextBar width="90%" />
          <TextBar width="50%" />
        </Paper>
        <TextBar width="70%" />
        <TextBar width="85%" />
      </div>
    </div>
  );
}

/**
 * Positioned absolutely, so the caller has to give the place in className and stand it in a
 * relative parent. The hue colours the background faintly and is inherited in full by the icon
 * inside.
 */
function Tile({ children, className, hue }: { children: ReactElement; className: string; hue: Hue }): ReactElement {
  return (
    <div
      className={`absolute grid size-[74px] place-items-center rounded-[22px] ${className}`}
      style={{ background: tint(hue, 16), color: `var(--hue-${hue})` }}
    >
      {children}
    </div>
  );
}

/** An idea on its way into the notes of today. */
export function CapturedIdeas(): ReactElement {
  // The strip on the left keeps its 72 pixels, and the notes take what is left. Without min-w-0 a
  // long line could keep the notes from shrinking and push them out of the picture.
  return (
    <div className="flex h-full items-stretch gap-3">
      <div
        className="flex w-[72px] shrink-0 flex-col items-center gap-5 rounded-[24px] py-6"
        style={{ background: `linear-gradient(180deg, ${tint("yellow", 26)}, ${tint("yellow", 6)})` }}
      >
        <RoundPlus />
        <OutlineBoltIcon size={28} style={{ color: "var(--hue-yellow)" }} />
      </div>
      <Stage className="min-w-0 flex-1 pb-24" hue="yellow">
        <span className="font-semibold text-base">Today’s Note</span>
        <Paper className="flex flex-col gap-3 p-4">
          <OutlineLine>Ask about the lab report</OutlineLine>
          <OutlineLine>Essay: begin with the letters</OutlineLine>
          <OutlineLine depth={1}>and end with the reply</OutlineLine>
          <OutlineLine>Why is the sky red at dusk?</OutlineLine>
          <OutlineLine>Call Mia on Friday</OutlineLine>
          <OutlineLine>A poster for the lab</OutlineLine>
          <OutlineLine depth={1}>In three colors</OutlineLine>
        </Paper>
      </Stage>
    </div>
  );
}

export function NestedBullets(): ReactElement {
  // The lines are all siblings; only `depth` makes them look nested. A line seems to belong to the
  // nearest one above with a smaller depth, as "See Osmosis" at 2 does to "Lets water through" at
  // 1, so moving a line can change its apparent parent.
  return (
    <Stage className="h-full pb-24" hue="blue">
      <Paper className="flex flex-col gap-3 p-5">
        <span className="mb-1 font-semibold text-xl">The cell</span>
        <OutlineLine>Organelles</OutlineLine>
        <OutlineLine depth={1}>
          <Link>Mitochondria</Link> release energy
        </OutlineLine>
        <OutlineLine depth={1}>Ribosomes build proteins</OutlineLine>
        <OutlineLine>Membrane</OutlineLine>
        <OutlineLine depth={1}>Lets water through</OutlineLine>
        <OutlineLine depth={2}>
          See <Link>Osmosis</Link>
        </OutlineLine>
        <OutlineLine>Questions for Thursday</OutlineLine>
        <OutlineLine depth={1}>Where does the energy go?</OutlineLine>
        <OutlineLine depth={1}>Do plants have both?</OutlineLine>
      </Paper>
    </Stage>
  );
}

/**
 * Only looks like a link and can't be pressed. As a const it is not hoisted, but NestedBullets
 * reads it while rendering, after the module has loaded.
 */
const Link = ({ children }: { children: string }) => <span className="zq-clr-content-accent">{children}</span>;

/** Lines with an arrow are cards, in the middle of the notes. */
export function CardsAmongNotes(): ReactElement {
  // Cards and plain lines stand in one column in reading order, so that each question follows the
  // note it is about.
  return (
    <Stage className="h-full pb-24" hue="purple">
      <Paper className="flex flex-col gap-3 p-5">
        <span className="mb-1 font-semibold text-xl">Photosynthesis</span>
        <OutlineLine>Takes place in the leaves</OutlineLine>
        <CardLine question="Where?" answer="Chloroplasts" />
        <CardLine question="What goes in?" answer="Light, water, CO₂" />
        <OutlineLine depth={1}>Water comes from the roots</OutlineLine>
        <CardLine question="What comes out?" answer="Sugar, oxygen" />
        <OutlineLine>At night it stops</OutlineLine>
        <CardLine question="Why is it green?" answer="Chlorophyll" />
      </Paper>
    </Stage>
  );
}

/**
 * The negative margin and the padding cancel out: the tint reaches past the text on both sides,
 * while the text stays in line with the plain notes around it. It takes no depth and so sits at
 * the outermost level.
 */
function CardLine({ answer, question }: { answer: string; question: string }): ReactElement {
  return (
    <div className="-mx-2 rounded-sm px-2 py-1" style={{ background: tint("purple", 10) }}>
      <OutlineLine>
        {question} <span className="px-1 font-semibold text-(--hue-purple)">→</span> {answer}
      </OutlineLine>
    </div>
  );
}

/** A file beside the notes that are made of it. */
export function AnnotatedSource(): ReactElement {
  // Grey bars stand for text that needn't be read, and their uneven widths make them look like
  // lines of a paragraph. Only the two marked sentences are legible, and the first card on the
  // right picks up the first of them: how fast the plates drift. The file has 46% of the width,
  // and the right column fills the rest.
  return (
    <Stage className="h-full pb-24" hue="orange">
      <div className="flex gap-3">
        <Paper className="flex w-[46%] flex-col gap-2.5 p-3.5">
          <span className="font-semibold text-ui">Chapter 4.pdf</span>
          <TextBar width="100%" />
          <TextBar width="92%" />
          <span className="rounded-xs bg-(--mark-yellow) px-1 text-sm">Plates drift a few centimeters a year</span>
          <TextBar width="96%" />
          <TextBar width="70%" />
          <span className="rounded-xs bg-(--mark-green) px-1 text-sm">where they meet, mountains rise</span>
          <TextBar width="88%" />
          <TextBar width="95%" />
          <TextBar width="78%" />
          <TextBar width="92%" />
          <TextBar width="40%" />
        </Paper>
        <div className="flex min-w-0 flex-1 flex-col gap-3">
          <Paper className="flex flex-col gap-2 p-3.5">
            <OutlineLine>How fast?</OutlineLine>
            <Words>Centimeters a year</Words>
          </Paper>
          <Paper className="flex items-center gap-2.5 p-3.5 text-ui">
            <Badge icon={LayersIcon} hue="blue" size={30} /> 12 flashcards
          </Paper>
          <Paper className="flex items-center gap-2.5 p-3.5 text-ui">
            <Badge icon={TextDocumentIcon} hue="orange" size={30} /> 1 quiz
          </Paper>
        </div>
      </div>
    </Stage>
  );
}

/**
 * The name is also the React key in FolderList, so it has to be unique. Hues may repeat, as yellow
 * does. The second entry is finished text and not a number, so nothing adds a plural to it.
 */
const folders: readonly [name: string, content: string, hue: Hue][] = [
  ["Biology", "14 documents", "green"],
  ["Spanish", "9 documents", "red"],
  ["Guitar", "3 documents", "yellow"],
  ["Thesis", "27 documents", "blue"],
  ["Recipes", "6 documents", "orange"],
  ["Travel", "11 documents", "purple"],
  ["Ideas", "42 documents", "yellow"],
];

/**
 * Rows come in the order of the table. The automatic margin at the start of the count pushes it to
 * the far edge, whichever way the script runs.
 */
export function FolderList(): ReactElement {
  return (
    <Stage className="h-full pb-24" hue="green">
      {folders.map(([name, content, hue]) => (
        <Paper key={name} className="flex items-center gap-3 px-4 py-3">
          <FolderFilledIcon size={28} style={{ color: `var(--hue-${hue})` }} />
          <span className="font-medium text-md">{name}</span>
          <span className="ms-auto text-sm zq-clr-content-tertiary">{content}</span>
        </Paper>
      ))}
    </Stage>
  );
}

/** For the slide about syncing: two circles, and the devices in them. */
export function DevicesInCircles(): ReactElement {
  // Insets are taken from each side, so the circles are 92% and 64% of the width; the square box
  // keeps them round. The phone is pulled over the edge of the computer by a negative margin, and
  // has a background of its own so that the computer's outline doesn't show through. The notes
  // icon lies on the computer's screen: its middle is at 52 + 22 = 74, about half of 150. Another
  // computer size would need a new place for it.
  return (
    <div className="relative grid aspect-square w-full place-items-center">
      <div className="absolute inset-[4%] rounded-full" style={{ background: tint("blue", 6) }} />
      <div className="absolute inset-[18%] rounded-full" style={{ background: tint("blue", 12) }} />
      <div className="relative flex items-end text-(--content-accent)">
        <ComputerIcon size={150} strokeWidth={0.9} />
        <span className="-ms-9 mb-2 rounded-md zq-clr-background-primary">
          <IphoneIcon size={84} strokeWidth={1.2} />
        </span>
        <NotesIcon size={44} className="absolute top-[34px] left-[52px]" />
      </div>
    </div>
  );
}
