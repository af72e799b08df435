/*
 * Lists the routes of accounts, staff and browser sign-in, and registers them all in one table.
 * The pages behind them are imported only when a route is opened, which keeps them out of the
 * first load. Parameters from the path and the query are turned into plain arguments here, so the
 * page functions needn't know the routes. When a group is available is decided at the end, for the
 * group as a whole.
 */
import { makeRouteDefinitionTable, type RouteDefinition } from "#client/window/routes/route_table.ts";
import { backendBaseUrl, Env } from "#libs/shared/env.ts";
import { oauthCallbackPaths } from "./oauth_callback_paths.ts";

/**
 * The module system keeps a loaded module, so several routes can call this and the code is still
 * fetched once.
 */
const pages = () => import("./account_pages.tsx");
const adminPages = () => import("./admin_pages.tsx");
const browserPages = () => import("./browser_callback_page.tsx");

const ofAccounts: RouteDefinition[] = [
  {
    name: "SignIn",
    path: "/sign-in",
    title: "Sign in",
    // The action loads the module and hands back a function that shows the page, with parameters
    // and query bound to it.
    async action(params, query) {
      const { showSignIn } = await pages();
      return () => showSignIn(params, query);
    },
  },
  {
    name: "SignUp",
    path: "/sign-up/:email?",
    title: "Create an account",
    async action(params, query) {
      const { showSignUp } = await pages();
      return () => showSignUp(params, query);
    },
  },
  {
    name: "ForgotPassword",
    path: "/forgot-password",
    title: "Forgot your password?",
    // This page needs no parameters, so its function is handed back as it is.
    action: async () => (await pages()).showForgotPassword,
  },
  {
    name: "PrivacyHub",
    path: "/privacy",
    title: "Privacy",
    action: async () => (await pages()).showPrivacyHub,
  },
  { name: "LogOutManager", path: "/log-out", action: async () => (await pages()).askToLogOut },
  {
    name: "AcceptInviteRoute",
    path: "/invite/:token",
    // The token comes from the path, the other two from the query, and the result of
    // followInvitation is passed on.
    action: async ({ token }, { email, resourceType }) =>
      (await import("./invitations.ts")).followInvitation(token, email, resourceType),
  },
  {
    name: "GeneratedAccount",
    path: "/try_it/:experimentKey?",
    // The options come from the query as text. Only "true" switches one on, so leaving them out
    // gives a plain start.
    action: async ({ experimentKey }, { skipOnboarding, recorder }) => {
      const { startWithGeneratedAccount } = await import("./generated_account.tsx");
      await startWithGeneratedAccount(experimentKey, {
        skipsOnboarding: skipOnboarding === "true",
        recordsScreen: recorder === "true",
      });
    },
  },
];

/** For the people who run the backend. The pages ask what the account may do. */
const ofStaff: RouteDefinition[] = [
  {
    name: "Admin",
    path: "/admin",
    title: "Admin",
    // The query calls it run, the page runId; the other two keep their names.
    action: async (_, { panel, userId, run }) => (await adminPages()).showAdmin({ panel, userId, runId: run }),
  },
  {
    name: "AdminSupportInbox",
    path: "/admin/support_inbox",
    title: "Admin",
    action: async (_, { user }) => (await adminPages()).showSupportInbox(user),
  },
  { name: "MCATAdmin.Home", path: "/mcat_admin", action: async () => (await adminPages()).goToCurriculum() },
];

/** Links reach every route. One that sends the window away belongs to browsers, not to the application. */
const ofBrowsers: RouteDefinition[] = [
  {
    name: "DesktopLoginStart",
    path: "/desktop_login_start/:provider/:key",
    action: async (params) => (await browserPages()).oauthSetKeyRedirect(params, params.provider),
  },
  ...oauthCallbackPaths.map((path) => ({
    name: `OAuthSignInCallback${path}`,
    path,
    // The ending of the path tells the page which kind of callback it is: a path that ends in
    // "_electron" passes true, any other false.
    action: async () => (await browserPages()).showBrowserCallback(path.endsWith("_electron")),
  })),
];

export const routes = makeRouteDefinitionTable();
// disabled is a function, so the backend address is looked at when the router asks and not while
// this module loads. Without a backend there are no accounts to serve, and these routes are off.
for (const definition of [...ofAccounts, ...ofStaff]) routes.route({ ...definition, disabled: () => !backendBaseUrl });
// Off in the desktop application as well, where such a redirect would take its own window away
// from the notes.
for (const definition of ofBrowsers)
  routes.route({ ...definition, disabled: () => !backendBaseUrl || Env.app.isDesktop });
