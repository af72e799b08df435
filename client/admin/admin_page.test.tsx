/*
 * Checks who gets to see the admin screens, by rendering them to static markup for accounts with
 * different rights. All lazily loaded components are replaced by one stub, which tells both from
 * its text and from its calls whether a screen was drawn. `show` sets the account anew for each
 * rendering, so the cases don't depend on each other.
 */
import { expect, test, vi } from "vitest";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { storesLoadState } from "#client/storage/documents/settings_stores.ts";
import { renderStaticMarkup } from "#client/ui/hooks/render_static_markup.ts";
import { surroundingWindow } from "#client/ui/needs.ts";
import { provide } from "#libs/shared/service.ts";
import { AdminPage } from "./admin_page.tsx";
import { adminScreens } from "./screens.ts";
import { AdminPageIntercomEmbed } from "./users/support_inbox.tsx";

/**
 * Vitest moves `vi.mock` above the imports, so the stub it uses has to be hoisted as well.
 */
const shown = vi.hoisted(() => vi.fn(() => "its content"));
vi.mock("#client/ui/controls/lazy_component.ts", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  lazyComponent: () => shown,
}));
// Without this the page would show its spinner and no case would get as far as the rights.
vi.spyOn(storesLoadState, "hasLoaded").mockReturnValue(true);
provide(surroundingWindow, {
  pathForRouteName: () => "/admin",
  goToPath() {},
  getLastFocusedPaneComponentFocusId: () => [],
});

const show = (panel: string, rights?: string[]) => {
  // Forgets earlier calls, so that "not called" speaks of this rendering alone.
  shown.mockClear();
  SignInStore.set(rights && { user: { _id: "me", rights }, token: "t" });
  return renderStaticMarkup(() => <AdminPage panel={panel} />);
};

test.each(adminScreens.map((screen) => [screen.title, screen] as const))(
  "%s opens with its right only",
  (_, { id, right }) => {
    const needed: string = right === "moderator" ? "MCAT_ADMIN" : right;
    expect(show(id, [needed])).toContain("its content");
    const others = adminScreens.map((screen) => (screen.right === "moderator" ? "MCAT_ADMIN" : screen.right));
    // All rights but the needed one, an account without rights, and nobody signed in.
    for (const rights of [others.filter((each) => each !== needed), [], undefined]) {
      expect(show(id, rights)).toContain("Access denied.");
      // What isn't drawn loads no code and sends nothing.
      expect(shown).not.toHaveBeenCalled();
    }
  },
);

// The right and one of two roles are needed together: the right without a role is refused, and so
// are the roles without the right.
test.each<[string[], string[], string]>([
  [["ADMIN_LOOKUP_USER"], ["support"], "its content"],
  [["ADMIN_LOOKUP_USER"], ["staff"], "its content"],
  [["ADMIN_LOOKUP_USER"], [], "Access denied."],
  [["ADMIN_STATS"], ["admin", "staff", "support"], "Access denied."],
])("the inbox of support, with the rights %j and the roles %j, shows: %s", (rights, roles, expected) => {
  SignInStore.set({ user: { _id: "me", rights, roles }, token: "t" });
  expect(renderStaticMarkup(() => <AdminPageIntercomEmbed user="userB" />)).toContain(expected);
});
