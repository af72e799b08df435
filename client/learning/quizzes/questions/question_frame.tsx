import { type KeyboardEvent, type ReactElement, type ReactNode, useEffect, useRef } from "react";
import { translate } from "#client/runtime/translate.ts";
import { isWritingOutside } from "#client/ui/focus/writing_outside.ts";

interface QuestionFrameProps {
  /** Names the question in front: the keys go to it. */
  name: string;
  /** Not while it has a field of its own. */
  takesKeys?: boolean;
  /** By their letters. None where nothing can be chosen. */
  optionIds: readonly string[];
  onChoose(id: string): void;
  /** Not given before there is an answer, where one is needed. */
  onNext?(): void;
  onMove?(by: 1 | -1): void;
  className: string;
  children: ReactNode;
}

/** Around one question: A, B and C choose, Enter goes on. */
export function QuestionFrame({
  children,
  className,
  name,
  takesKeys = true,
  ...props
}: QuestionFrameProps): ReactElement {
  const frame = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the keys go to the question in front
  useEffect(() => {
    if (takesKeys && !isWritingOutside(frame.current)) frame.current?.focus({ preventScroll: true });
  }, [name, takesKeys]);

  const onKeyDown = (event: KeyboardEvent) => {
    const { altKey, ctrlKey, key, metaKey, target } = event;
    if (altKey || ctrlKey || metaKey || (target as Element).matches("textarea, input")) return;
    const chosen = key.length === 1 ? props.optionIds[key.toUpperCase().charCodeAt(0) - A] : undefined;
    if (chosen) props.onChoose(chosen);
    else if (key === "ArrowLeft" && props.onMove) props.onMove(-1);
    else if (key === "ArrowRight" && props.onMove) props.onMove(1);
    // A button in front does with Enter what it says.
    else if (key === "Enter" && props.onNext && !(target as Element).matches("button:not([role=radio])"))
      props.onNext();
    else return;
    event.preventDefault();
  };

  return (
    // biome-ignore lint/a11y/useSemanticElements: it is no form
    <div
      ref={frame}
      role="group"
      aria-label={translate("Question")}
      tabIndex={-1}
      onKeyDown={onKeyDown}
      className={`outline-none ${className}`}
    >
      {children}
    </div>
  );
}

const A = "A".charCodeAt(0);
export const letterOf = (n: number): string => String.fromCharCode(A + n);
