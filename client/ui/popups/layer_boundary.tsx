import { Component, type ReactNode } from "react";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { translate } from "#client/runtime/translate.ts";

/** Around the content of a dialog, popup or sheet. They stand beside the screens, so their failure would empty the window. */
export class LayerBoundary extends Component<{ children?: ReactNode }, { hasFailed: boolean }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override componentDidCatch(error: unknown): void {
    captureException(error, { tags: { where: "popup" } });
  }

  override render(): ReactNode {
    if (!this.state.hasFailed) return this.props.children;
    return (
      <p role="alert" className="p-5 text-center text-ui zq-clr-content-secondary">
        {translate("This could not be shown. Your notes are safe.")}
      </p>
    );
  }
}
