import type { ComponentProps, ReactElement } from "react";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ReplyView } from "#client/ui/markdown/reply_view.tsx";
import { useLessonInPlay } from "../player/lesson_in_play.tsx";
import { showInPdf } from "./show_in_pdf.ts";

interface LessonTextProps {
  children: string;
  /** Within a line. */
  inline?: boolean;
  isGrowing?: boolean;
  className?: string;
  /** Terms to be underlined in place of those that are known everywhere. */
  terms?: readonly string[];
  /** Says more than the text itself what it is about. */
  contextText?: string;
  /** Elements of its own in the text. The same object each time. */
  elements?: ComponentProps<typeof ReplyView>["elements"];
}

/** Text of the lesson. Terms in it can be explained. */
export function LessonText({ children, terms, contextText, ...options }: LessonTextProps): ReactElement | null {
  const inPlay = useLessonInPlay();
  const { isPartOfTour, source } = inPlay;
  if (!children.trim()) return null;
  const hasPages = source.zib.hasPowerup(BuiltInPowerupCode.UploadedFile);
  return (
    <ReplyView
      explained={{
        ...{ surface: "ai-explanation", zib: source.zib, conceptNames: terms, contextText },
        showSource: hasPages && !isPartOfTour ? (words) => void showInPdf(inPlay, words) : undefined,
      }}
      {...options}
    >
      {children}
    </ReplyView>
  );
}
