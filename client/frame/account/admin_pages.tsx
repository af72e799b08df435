/*
 * Shows the admin page as a screen without the right sidebar, and provides the texts of the
 * tutorials, whose module is imported only when they are loaded.
 */
import { AdminPage } from "#client/admin/admin_page.tsx";
import { tutorialTexts } from "#client/admin/needs.ts";
import { provide } from "#libs/shared/service.ts";
import { showScreen } from "../routes/show_screen.tsx";

provide(tutorialTexts, {
  async load() {
    const { tutorials } = await import("#client/onboarding/tutorials/topics.ts");
    // Title "A", paragraph "B" and a key labelled "C" become "A, B, C".
    return tutorials().map(({ title, paragraphs, keys }) =>
      [title, ...paragraphs, ...keys.map(({ label }) => label)].join(", "),
    );
  },
});

export function showAdmin(panel?: string, userId?: string): void {
  showScreen(<AdminPage panel={panel} userId={userId} />, { hideRightSidebar: true });
}
