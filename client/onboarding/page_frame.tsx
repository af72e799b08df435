/*
 * Draws the window around the first steps, with its ways back and out, and the form that a page
 * inside it consists of. In StepPage, Enter and the Continue button both end in `submit`, which
 * decides whether onContinue is called. TypedAnswerPage is a StepPage with one text field, whose
 * value the caller holds. The focus is set on mounting only, so whoever changes the content of a
 * StepPage in place needs a new key to have it set again.
 */
import { type FormEvent, type KeyboardEvent, type ReactElement, type ReactNode, useEffect, useRef } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { useOwnPresses } from "#client/ui/hooks/use_own_presses.ts";
import { ArrowLeftIcon } from "#client/ui/icons/icons.ts";

interface OnboardingPageFrameProps {
  /** From 0 to 1. */
  progress?: number;
  /**
   * Without it there is no back button.
   */
  onBack?(): void;
  /** Leads to the notes, from every page. */
  onSkip(): void;
  /** The page has the whole width, and scrolls by itself. */
  isFullBleed?: boolean;
  /** Before "Skip". */
  controls?: ReactNode;
  children: ReactNode;
}

/** The window while somebody takes their first steps. */
export function OnboardingPageFrame({
  progress,
  onBack,
  onSkip,
  isFullBleed = false,
  controls,
  children,
}: OnboardingPageFrameProps): ReactElement {
  // With a bar or a back button, the left cell grows as much as the right one, which keeps the bar
  // in the middle; with neither, it takes no room. A progress of 0.5 becomes 50 percent. Unless
  // the page is full bleed, `main` scrolls and centres it, and `safe` keeps the top within reach
  // when the page is taller than the window.
  return (
    <div className="flex h-full flex-col pt-[env(safe-area-inset-top)] pb-[env(safe-area-inset-bottom)]">
      <header className="flex min-h-14 shrink-0 items-center gap-4 px-4">
        <div className={progress === undefined && !onBack ? "" : "flex flex-1"}>
          {onBack && <IconButton icon={ArrowLeftIcon} label={translate("Back")} onClick={onBack} />}
        </div>
        {progress !== undefined && (
          <ProgressBar percentage={progress * 100} aria-label={translate("First steps")} className="max-w-[200px]" />
        )}
        <div className="flex flex-1 items-center justify-end gap-3">
          {controls}
          <Button kind="quiet" onClick={onSkip} data-test="Skip Onboarding">
            {translate("Skip")}
          </Button>
        </div>
      </header>
      {isFullBleed ? (
        <main className="grid min-h-0 flex-1 grid-cols-[minmax(0,1fr)]">{children}</main>
      ) : (
        <main className="grid min-h-0 flex-1 grid-cols-[minmax(0,1fr)] overflow-y-auto px-6 pt-4 pb-14 [place-items:safe_center] lg:px-16">
          {children}
        </main>
      )}
    </div>
  );
}

interface StepPageProps {
  picture?: ReactNode;
  title?: ReactNode;
  subtitle?: ReactNode;
  children?: ReactNode;
  /** The way on. Pages whose answers lead on by themselves have none. */
  onContinue?(): unknown;
  continueLabel?: string;
  /**
   * When false, the button is disabled and a submit does nothing.
   */
  canContinue?: boolean;
  /**
   * Blocks skipping as well, so neither way out can be taken while something is under way.
   */
  isBusy?: boolean;
  /** Leaves out what this page asks or shows. */
  onSkipStep?(): unknown;
  skipStepLabel?: string;
}

/** One thing to read, to say or to choose. Enter goes on. */
export function StepPage({
  picture,
  title,
  subtitle,
  children,
  onContinue,
  continueLabel = translate("Continue"),
  canContinue = true,
  isBusy = false,
  onSkipStep,
  skipStepLabel = translate("Not now"),
}: StepPageProps): ReactElement {
  const form = useRef<HTMLFormElement>(null);
  const ownPresses = useOwnPresses();
  useEffect(() => {
    // The first match in the order of the page wins, not the first in this selector. A field among
    // the children therefore comes before the Continue button, which gets the focus where there is
    // no field.
    const first = form.current?.querySelector<HTMLElement>("input:not([hidden]), textarea, [data-autofocus]");
    // Focusing would otherwise scroll a tall page down to its button before anybody has read the
    // top.
    first?.focus({ preventScroll: true });
  }, []);
  const submit = (event: FormEvent) => {
    // Otherwise the browser would send the form itself and load the page anew.
    event.preventDefault();
    // Checked here too, since Enter in a field can submit a form that has no Continue button.
    // onContinue is missing then, and nothing happens.
    if (canContinue && !isBusy) onContinue?.();
  };
  return (
    <form
      ref={form}
      {...ownPresses}
      onSubmit={submit}
      onKeyDown={ignoreHeldEnter}
      className="flex w-[520px] max-w-full flex-col items-center text-center"
    >
      {picture && <div className="mb-5">{picture}</div>}
      {title && <h1 className="text-balance font-[650] text-2xl tracking-[-.012em]">{title}</h1>}
      {subtitle && <p className="mt-2 max-w-[440px] text-balance text-base zq-clr-content-secondary">{subtitle}</p>}
      {children && <div className="mt-7 flex w-full flex-col items-center">{children}</div>}
      {onContinue && (
        <Button
          type="submit"
          kind="primary"
          size="large"
          data-autofocus
          className="mt-8 h-11! w-80 max-w-full rounded-md!"
          disabled={!canContinue}
          isLoading={isBusy}
          shortcut={canContinue && !isBusy ? "Enter" : undefined}
        >
          {continueLabel}
        </Button>
      )}
      {onSkipStep && (
        <Button kind="quiet" className="mt-3" disabled={isBusy} onClick={() => void onSkipStep()}>
          {skipStepLabel}
        </Button>
      )}
    </form>
  );
}

/** The next page has its button in the same place. */
function ignoreHeldEnter(event: KeyboardEvent): void {
  // `repeat` is set only on the events of a key held down, so a fresh press passes. Without this,
  // one long press could run through several pages. It holds for a textarea as well: a held Enter
  // adds no further lines there.
  if (event.key === "Enter" && event.repeat) event.preventDefault();
}

interface TypedAnswerPageProps extends StepPageProps {
  /**
   * Narrowed to a string, because it also names the field for screen readers.
   */
  title: string;
  placeholder?: string;
  autoComplete?: string;
  value: string;
  onChange(value: string): void;
}

/** A question that is answered with a few words. */
export function TypedAnswerPage({
  autoComplete,
  children,
  onChange,
  placeholder,
  value,
  ...page
}: TypedAnswerPageProps): ReactElement {
  // Blank space is no answer: "  " blocks the way on, while " a " opens it, and the value itself
  // stays untrimmed. The spread comes afterwards, so a caller's own canContinue takes the place of
  // this check.
  return (
    <StepPage canContinue={value.trim() !== ""} {...page}>
      <TextField
        size="large"
        className="w-[360px] max-w-full text-start"
        aria-label={page.title}
        {...{ autoComplete, placeholder, value, onChange }}
      />
      {children}
    </StepPage>
  );
}
