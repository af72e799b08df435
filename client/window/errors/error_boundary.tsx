import { Component, type ReactNode } from "react";
import { sectionCrashed } from "#client/ui/registries/crash_listeners.ts";
import { ErrorScreen } from "./error_screen.tsx";

interface ErrorBoundaryProps {
  /** With another value what stands inside gets a new chance. */
  resetKey?: unknown;
  children: ReactNode;
}

/** Keeps a part of the window that cannot be drawn from taking the rest with it. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, { failure?: { error: unknown } }> {
  override state: { failure?: { error: unknown } } = {};

  static getDerivedStateFromError(error: unknown) {
    return { failure: { error } };
  }

  override componentDidCatch(error: unknown): void {
    sectionCrashed.dispatchEvent(error);
  }

  override componentDidUpdate(before: ErrorBoundaryProps, { failure }: { failure?: object }): void {
    // Not for a failure that came with this very key.
    if (failure && before.resetKey !== this.props.resetKey) this.setState({ failure: undefined });
  }

  override render(): ReactNode {
    const { failure } = this.state;
    return failure ? <ErrorScreen error={failure.error} /> : this.props.children;
  }
}
