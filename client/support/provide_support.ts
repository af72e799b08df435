/*
 * Registers the support views, the opener for issue reports and the command that contacts support.
 * The components and the report code are imported only when they are needed, which keeps them out
 * of the start.
 */
import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { issueReports, lentViews } from "#client/ui/needs.ts";
import { contactSupport } from "#client/ui/popups/contact_support.tsx";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { provide } from "#libs/shared/service.ts";

/** Messages and mends come by way of a backend. */
export function provideSupport(): void {
  // Without a backend address none of this is registered.
  if (!backendBaseUrl) return;
  // The views lent so far are spread in first, so they remain beside the two added here.
  provide(lentViews, {
    ...lentViews(),
    MessageSupport: lazyComponent(async () => (await import("./message_support.tsx")).MessageSupport),
    ReportIssueButton: lazyComponent(async () => (await import("./report_issue.tsx")).ReportIssueButton, null),
  });
  provide(issueReports, { open: async (report) => (await import("./report_issue.tsx")).reportIssue(report) });
  addCommands({
    contactSupport: {
      row: {
        name: "Contact Support",
        category: "Settings",
        quickCode: "",
        when: "always",
        keywords: "help question problem bug report message",
        isOmnibarOnly: true,
      },
      action: { run: contactSupport },
    },
  });
}
