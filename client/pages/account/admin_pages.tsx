/*
 * Shows the admin area and the support inbox, and hands the tutorials' texts to a service that the
 * admin code declares. The service is provided as soon as this module loads, but the topics
 * themselves are imported only when load is called.
 */
import type { ComponentProps } from "react";
import { AdminPage } from "#client/admin/admin_page.tsx";
import { tutorialTexts } from "#client/admin/needs.ts";
import { AdminPageIntercomEmbed } from "#client/admin/users/support_inbox.tsx";
import { router } from "#client/window/routes/page_router.ts";
import { mount } from "#client/window/screen/mount.tsx";
import { showScreen } from "#client/window/screen/show_screen.tsx";
import { provide } from "#libs/shared/service.ts";

provide(tutorialTexts, {
  async load() {
    const { tutorials } = await import("#client/onboarding/tutorials/topics.ts");
    // A title “A” with paragraphs “B” and “C” and a key labelled “D” becomes “A, B, C, D”.
    return tutorials().map(({ title, paragraphs, keys }) =>
      [title, ...paragraphs, ...keys.map(({ label }) => label)].join(", "),
    );
  },
});

export function showAdmin(asked: ComponentProps<typeof AdminPage>): void {
  showScreen(<AdminPage {...asked} />, { hideRightSidebar: true });
}

/** Another program shows it in a narrow frame: nothing stands around it. */
export function showSupportInbox(user?: string): void {
  mount(AdminPageIntercomEmbed, { user });
}

export const goToCurriculum = (): void => router.redirect(router.pathFor("Admin", {}, { panel: "curriculum" }));
