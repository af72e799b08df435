/*
 * Shows a failure in the first steps, reports it, and offers a retry or a skip where the caller
 * gives one. An error thrown while the children are drawn goes into the boundary's state, which
 * swaps them for the panel until that state is cleared. The panel reports its error from an
 * effect, while a button whose action fails reports that second failure under its own action name.
 */
import { Component, type ReactElement, type ReactNode, useEffect } from "react";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { type FailureContext, reportOnboardingFailure } from "./failure_reports.ts";

export interface FailurePanelProps {
  context: FailureContext;
  error: unknown;
  title?: string;
  retryLabel?: string;
  onRetry?(): unknown;
  skipLabel?: string;
  onSkip?(): unknown;
}

/** What went wrong on a page of the first steps. There is always a way on. */
export function FailurePanel(props: FailurePanelProps): ReactElement {
  const { context, error, onRetry, onSkip } = props;
  const { step, source } = context;
  // Depends on the two strings and not on `context`, which the boundary builds anew at each
  // render; with the object itself the effect would run after every one.
  useEffect(() => {
    reportOnboardingFailure({ step, source }, error);
  }, [error, step, source]);
  // Catches what the action throws, so the panel stays up and the person can press again.
  const orTell = (action: "retry" | "skip", act?: () => unknown) => async () => {
    try {
      await act?.();
    } catch (failure) {
      reportOnboardingFailure(context, failure, action);
      toast.error(messageOf(failure));
    }
  };
  const retrying = useAsyncAction(orTell("retry", onRetry));
  const skipping = useAsyncAction(orTell("skip", onSkip));
  return (
    <div role="alert" className="m-auto flex w-full max-w-[440px] flex-col items-center px-4 py-12 text-center">
      <h1 className="font-semibold text-xl">{props.title ?? translate("That didn’t work")}</h1>
      <p className="mt-2 text-balance text-base zq-clr-content-secondary">{messageOf(error)}</p>
      <div className="mt-6 flex flex-wrap justify-center gap-2">
        {onRetry && (
          <Button kind="primary" size="large" isLoading={retrying.isLoading} onClick={() => void retrying.run()}>
            {props.retryLabel ?? translate("Try again")}
          </Button>
        )}
        {onSkip && (
          <Button kind="quiet" size="large" isLoading={skipping.isLoading} onClick={() => void skipping.run()}>
            {props.skipLabel ?? translate("Skip this step")}
          </Button>
        )}
      </div>
    </div>
  );
}

interface StepBoundaryProps {
  step: string;
  /** With another value the page gets a new chance. */
  resetKey?: unknown;
  onSkip(): unknown;
  skipLabel?: string;
  children: ReactNode;
}

/** A page that cannot be drawn must not be the end of the way. */
export class OnboardingStepBoundary extends Component<StepBoundaryProps, { failure?: { error: unknown } }> {
  override state: { failure?: { error: unknown } } = {};

  /**
   * Wrapped in an object, so that even a thrown `undefined` or `null` counts as a failure in
   * `render`.
   */
  static getDerivedStateFromError(error: unknown) {
    return { failure: { error } };
  }

  /**
   * Looks at the state before the update: when a new `resetKey` itself brings the failing page,
   * there was no failure yet, and the panel stays instead of being cleared at once.
   */
  override componentDidUpdate(before: StepBoundaryProps, { failure }: { failure?: object }): void {
    if (failure && before.resetKey !== this.props.resetKey) this.reset();
  }

  override render(): ReactNode {
    const { children, onSkip, skipLabel, step } = this.props;
    const { failure } = this.state;
    if (!failure) return children;
    // The reset waits for `onSkip`. If that rejects, the panel remains and its button handler
    // tells of it.
    const skip = async () => {
      await onSkip();
      this.reset();
    };
    return (
      <FailurePanel
        context={{ step, source: "render" }}
        error={failure.error}
        onRetry={this.reset}
        onSkip={skip}
        skipLabel={skipLabel}
      />
    );
  }

  /**
   * An arrow function, since it is handed over as `onRetry` and would lose `this` as a plain
   * method.
   */
  private readonly reset = () => this.setState({ failure: undefined });
}
