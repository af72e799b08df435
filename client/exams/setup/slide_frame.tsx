import {
  type ComponentType,
  type FormEvent,
  type KeyboardEvent,
  type ReactElement,
  type ReactNode,
  useEffect,
  useId,
  useRef,
} from "react";
import type { ContentWish } from "#client/cards/needs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { OptionCard } from "#client/ui/controls/radio.tsx";
import { Switch } from "#client/ui/controls/switch.tsx";
import { useOwnPresses } from "#client/ui/hooks/use_own_presses.ts";
import type { ExamAnswers, LearningAnswers } from "./exam_answers.ts";
import type { ExamContent } from "./exam_content.ts";
import type { ExamPlans } from "./exam_wizard.tsx";
import { ChoiceMark } from "./goal_table.tsx";
import type { ExamSlide } from "./slide_table.ts";

/** One question each. They show the answers, and tell what was answered. */
export interface SlideProps {
  deck: ZibObject;
  isExisting: boolean;
  answers: ExamAnswers;
  /** What the exam can be on. */
  found: ExamContent;
  /** Documents that the exam is to be on, where that is not all of the deck. */
  sourceIds: readonly string[];
  addFiles(files: readonly File[]): Promise<void>;
  /** Files and sections that the user has ticked or unticked. */
  wishes: readonly ContentWish[];
  addWish(wish: ContentWish): void;
  /** What the chart pretends. */
  missedDays: readonly string[];
  toggleMissedDay(day: string): void;
  plans: ExamPlans;
  change(answers: Partial<ExamAnswers>): void;
  changeLearning(answers: Partial<LearningAnswers>): void;
  next(): void;
  edit(slide: ExamSlide): void;
  save(): void;
  isSaving: boolean;
  /** Only for an exam that exists. */
  remove?(): void;
}

export type SlideViews<Key extends ExamSlide = ExamSlide> = Partial<Record<Key, ComponentType<SlideProps>>>;

interface SlideFrameProps {
  title: ReactNode;
  subtitle?: ReactNode;
  children?: ReactNode;
  label?: string;
  isLoading?: boolean;
  disabled?: boolean;
  /** Beside the main button. */
  extraButton?: ReactNode;
  onContinue(): void;
}

const CHOSEN = "[aria-pressed=true], [role=radio][aria-checked=true]";

/** Enter goes on, wherever the focus is. */
export function SlideFrame({ title, subtitle, children, extraButton, ...button }: SlideFrameProps): ReactElement {
  const { disabled, isLoading, label = translate("Continue"), onContinue } = button;
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (!isLoading && !disabled) onContinue();
  };
  const form = useRef<HTMLFormElement>(null);
  const ownPresses = useOwnPresses();
  // On what is chosen already, the key would only choose it once more.
  const onKeyDown = (event: KeyboardEvent) => {
    const isOnChosen = event.target instanceof HTMLElement && event.target.matches(CHOSEN);
    if (event.key !== "Enter" || event.repeat || !isOnChosen) return;
    event.preventDefault();
    form.current!.requestSubmit();
  };
  useEffect(() => form.current?.querySelector<HTMLElement>("[data-autofocus]")?.focus({ preventScroll: true }), []);
  return (
    <form
      ref={form}
      {...ownPresses}
      onSubmit={submit}
      onKeyDown={onKeyDown}
      // The way on stays where it is from question to question, unless one takes more room.
      className="mx-auto flex min-h-[min(608px,68vh)] w-[632px] max-w-full flex-col items-center text-center"
    >
      <h1 className="mt-3 font-semibold text-[21px] leading-[31px] tracking-[-.012em]">{title}</h1>
      {subtitle && (
        <p className="mt-1 max-w-[460px] whitespace-pre-line text-balance text-base zq-clr-content-secondary">
          {subtitle}
        </p>
      )}
      {children && <div className="mt-6 flex w-full flex-col items-center">{children}</div>}
      {/* In a low window the answers scroll, and the way on stays. */}
      <div className="sticky bottom-0 mt-auto flex w-full justify-center pt-6 pb-1 zq-clr-background-elevated">
        <Button
          type="submit"
          kind="primary"
          size="large"
          data-autofocus
          data-test="Exam Wizard Continue"
          className="h-11! w-80 max-w-full rounded-md!"
          disabled={disabled}
          isLoading={isLoading}
          shortcut={isLoading || disabled ? undefined : "Enter"}
        >
          {label}
        </Button>
      </div>
      {extraButton}
    </form>
  );
}

interface SlideOptionProps {
  title: string;
  description?: string;
  isChosen: boolean;
  disabled?: boolean;
  onChoose(): void;
}

export function SlideOption({ description, disabled, isChosen, onChoose, title }: SlideOptionProps): ReactElement {
  const isSelected = isChosen && !disabled;
  return (
    <div className="mb-2 w-[440px] max-w-full">
      <OptionCard
        isLarge
        {...{ disabled, isSelected, title }}
        subtitle={description}
        mark={<ChoiceMark isChosen={isSelected} />}
        onSelect={onChoose}
      />
    </div>
  );
}

interface ToggleCardProps {
  label: string;
  hint: string;
  isOn: boolean;
  onChange(isOn: boolean): void;
}

export function ToggleCard({ hint, isOn, label, onChange }: ToggleCardProps): ReactElement {
  const id = useId();
  return (
    <label
      htmlFor={id}
      className={`flex w-[440px] max-w-full cursor-pointer items-center justify-between gap-4 rounded-md border p-4 text-start ${isOn ? "zq-clr-border-accent zq-clr-background-accent" : ""}`}
    >
      <span>
        <span className="block font-medium text-md">{label}</span>
        <span className="text-sm zq-clr-content-secondary">{hint}</span>
      </span>
      <Switch id={id} checked={isOn} onChange={onChange} />
    </label>
  );
}
