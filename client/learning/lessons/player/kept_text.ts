import { type RefObject, useRef, useState } from "react";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import { useUnwrittenWork } from "#client/ui/hooks/use_unwritten_work.ts";
import { useLessonInPlay } from "./lesson_in_play.tsx";

const KEEP_AFTER_MS = 500;

interface TextInField {
  text: string;
  /** For who speaks it: the last word counts before anything is drawn again. */
  latest: RefObject<string>;
  change(text: string): void;
}

/** A text in a field, kept with each pause and when the field goes or the window closes. `kept` is what it begins with. */
export function useKeptText(kept: string, keep: (text: string) => Promise<void>): TextInField {
  const [text, setText] = useState(kept);
  const latest = useRef(text);
  const written = useRef(text);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const write = useLatestRef(async () => {
    clearTimeout(timer.current);
    if (latest.current === written.current) return;
    written.current = latest.current;
    await keep(latest.current);
  });
  useUnwrittenWork(() => latest.current !== written.current, write.current);
  return {
    text,
    latest,
    change(next) {
      latest.current = next;
      setText(next);
      clearTimeout(timer.current);
      timer.current = setTimeout(() => void write.current(), KEEP_AFTER_MS);
    },
  };
}

/** An answer that is being written. Whoever leaves the lesson finds it again, on other devices too; an empty one leaves nothing behind. */
export function useDraft(question: string): TextInField {
  const { progress, setProgress } = useLessonInPlay();
  const key = `draft:${question}`;
  return useKeptText((progress.activityByKey[key] as string | undefined) ?? "", (text) =>
    setProgress((before) => {
      const { [key]: _, ...others } = before.activityByKey;
      return { ...before, activityByKey: text ? { ...others, [key]: text } : others };
    }),
  );
}
