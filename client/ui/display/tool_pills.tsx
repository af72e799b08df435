/*
 * Draws lists of tool names, each with a coloured dot, for three places that offer different
 * selections. The exported components pick entries from one shared table of names and colours, or
 * make their own where the wording differs, and hand them to a common list in the order in which
 * they should appear. The colours are CSS values built on the theme's variables, so they follow
 * the theme.
 */
import type { ReactElement } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";

/* What a lesson, a course, or something that classmates have shared brings. These are names, not buttons: nothing looks pressable. */

interface Tool {
  name: string;
  colour: string;
}

const blue = "var(--hue-blue)";
const cyan = "color-mix(in srgb, var(--hue-blue), var(--hue-green))";
const green = "var(--hue-green)";
const orange = "var(--hue-orange)";
const pink = "color-mix(in srgb, var(--hue-purple), var(--hue-red))";
const purple = "var(--hue-purple)";

/**
 * A function and not a constant, so that the names are translated when a component draws and not
 * once when the module loads.
 */
const tools = () => ({
  feynman: { name: translate("Feynman"), colour: orange },
  flashcards: { name: translate("Flashcards"), colour: purple },
  occlusion: { name: translate("Image Occlusion"), colour: purple },
  quiz: { name: translate("Quiz"), colour: green },
  slides: { name: translate("Slides"), colour: blue },
  summary: { name: translate("Summary"), colour: cyan },
  tutoring: { name: translate("Tutoring Session"), colour: blue },
  video: { name: translate("Video"), colour: pink },
  whiteboard: { name: translate("Whiteboard"), colour: cyan },
});

/** What a lesson can be made of. Covered parts of pictures need pages. */
export function LessonModePills({ className, source }: { className?: string; source?: ZibObject }): ReactElement {
  const { feynman, flashcards, occlusion, quiz, slides, video, whiteboard } = tools();
  // Without a source nothing is ruled out, so image occlusion is listed. With one, it is listed
  // only if the source's file name reads exactly "PDF".
  const hasPages = !source || source.getLearningSourceFileName() === "PDF";
  const ofPages = hasPages ? [occlusion] : [];
  return <ToolPills tools={[slides, video, whiteboard, flashcards, ...ofPages, feynman, quiz]} className={className} />;
}

export function CourseToolPills({ className = "" }: { className?: string }): ReactElement {
  const { feynman, summary, tutoring } = tools();
  // These two replace the shared entries of the same tools, with longer names but the same
  // colours.
  const quiz = { name: translate("Quiz & oral exam"), colour: green };
  const flashcards = { name: translate("Flashcards & voice"), colour: purple };
  const more = { name: translate("And more"), colour: "var(--hue-gray)" };
  // The common list is a wrapping flex row. The exclamation mark makes `grid` important, so it
  // wins over `flex` whatever their order in the stylesheet.
  return (
    <ToolPills
      tools={[tutoring, quiz, flashcards, summary, feynman, more]}
      className={`grid! grid-cols-2 ${className}`}
    />
  );
}

/** For what classmates have shared. */
export function CommunityUnlockTools(): ReactElement {
  const { feynman, flashcards, occlusion, quiz, slides, summary, tutoring, video, whiteboard } = tools();
  return <ToolPills tools={[tutoring, slides, video, whiteboard, quiz, flashcards, occlusion, summary, feynman]} />;
}

/**
 * The name serves as the React key, so no two tools in one list may have the same name.
 */
function ToolPills({ className = "", tools }: { tools: readonly Tool[]; className?: string }): ReactElement {
  return (
    <ul className={`flex flex-wrap gap-x-4 gap-y-1 text-start text-sm zq-clr-content-secondary ${className}`}>
      {tools.map(({ colour, name }) => (
        <li key={name} className="flex items-center gap-1.5">
          <span aria-hidden className="size-1.5 rounded-full" style={{ background: colour }} />
          {name}
        </li>
      ))}
    </ul>
  );
}
