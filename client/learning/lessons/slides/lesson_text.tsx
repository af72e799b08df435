import type { ReactElement } from "react";
import { ReplyView } from "#client/ui/markdown/reply_view.tsx";
import { useLessonInPlay } from "../player/lesson_in_play.tsx";

interface LessonTextProps {
  children: string;
  /** Within a line. */
  inline?: boolean;
  isGrowing?: boolean;
  className?: string;
}

/** Text of the lesson. Terms in it can be explained. */
export function LessonText({ children, ...options }: LessonTextProps): ReactElement | null {
  const { source } = useLessonInPlay();
  if (!children.trim()) return null;
  return (
    <ReplyView explained={{ surface: "ai-explanation", zib: source.zib }} {...options}>
      {children}
    </ReplyView>
  );
}
