import { type ReactElement, type ReactNode, useEffect, useState } from "react";
import { ChevronDownIcon } from "#client/ui/icons/icons.ts";
import { Env } from "#libs/shared/env.ts";

interface SetUpQuestionProps {
  title: string;
  /** What it asks says enough. */
  isTitleHidden?: boolean;
  /** As the tutor asks it on a phone. */
  question: string;
  /** What holds now, in the student's words. */
  answer: string;
  /** Nothing more is to be done after a choice. */
  isOneChoice?: boolean;
  /** Where it is chosen. */
  children: ReactNode;
}

/** Something to choose before a lesson. On a phone it is part of a talk: the last answer stands there, and a press on it changes it. */
export function SetUpQuestion(props: SetUpQuestionProps): ReactElement {
  const { answer, children, isOneChoice, isTitleHidden, question, title } = props;
  const [isOpen, setOpen] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: with each answer
  useEffect(() => {
    if (isOneChoice) setOpen(false);
  }, [answer]);
  if (!Env.mobile.mode.isPhone) {
    return (
      <section aria-label={title}>
        {!isTitleHidden && <h2 className="mb-2 font-semibold text-md">{title}</h2>}
        {children}
      </section>
    );
  }
  return (
    <section aria-label={title} className="flex flex-col gap-2 text-base">
      <p className="max-w-[85%] self-start rounded-lg rounded-ss-none px-4 py-2.5 zq-clr-background-tertiary">
        {question}
      </p>
      <button
        type="button"
        aria-expanded={isOpen}
        className="flex max-w-[85%] items-center gap-2 self-end rounded-lg rounded-se-none px-4 py-2.5 text-start font-medium zq-clr-background-accent zq-clr-content-accent"
        onClick={() => setOpen(!isOpen)}
      >
        {answer}
        <ChevronDownIcon size={16} className={`shrink-0 transition-transform ${isOpen ? "rotate-180" : ""}`} />
      </button>
      {isOpen && <div className="my-1">{children}</div>}
    </section>
  );
}
