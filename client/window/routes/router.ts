import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { PageHistory, type Visit } from "./page_history.ts";
import { PathPattern } from "./path_pattern.ts";
import type { RouteDefinition, RouteParams } from "./route_table.ts";

export interface CurrentRoute {
  /** Nothing at an address that no route has. */
  name?: string;
  title?: string;
  /** With its query. */
  path: string;
  params: RouteParams;
  query: RouteParams;
  /** The tab in which the address was opened. */
  tabId?: string;
  /** Another object at each navigation: after a wait, an action sees by it whether the user has gone elsewhere. */
  context: object;
}

export interface RouterOptions {
  startPath: string;
  /** From `storeHistory` of the page before a reload. */
  storedHistory?: string | null;
  storeHistory?(stored: string): void;
  /** Shows the path in the address bar. */
  showPath?(path: string): void;
}

/** The places within a page, for jumps that do not leave it. */
export interface PlacesInPage {
  current(): object | undefined;
  show(place: object): void;
}

/** Leads the window from address to address and runs the actions of their routes. */
export class Router {
  /** Names the tab for what is opened next. */
  tabForNextVisit: () => string | undefined = () => undefined;

  places?: PlacesInPage;

  private mayLeave?: () => Promise<boolean>;

  private readonly patterns = new Map<RouteDefinition, PathPattern>();
  private readonly definitionsByName = new Map<string, RouteDefinition>();
  private readonly history: PageHistory;
  private readonly route: ReactiveVar<CurrentRoute>;
  private notFound: Pick<RouteDefinition, "title" | "action"> = { action() {} };

  constructor(private readonly options: RouterOptions) {
    const { startPath, storedHistory, storeHistory } = options;
    this.history = new PageHistory(startPath, storeHistory, storedHistory);
    const start = { path: startPath, params: {}, query: {}, context: {} };
    this.route = new ReactiveVar<CurrentRoute>(start, undefined, "currentRoute");
  }

  /** Of several routes that an address fits, the first one counts. */
  register(definition: RouteDefinition): void {
    this.patterns.set(definition, new PathPattern(definition.path));
    this.definitionsByName.set(definition.name, definition);
  }

  setNotFound(notFound: Pick<RouteDefinition, "title" | "action">): void {
    this.notFound = notFound;
  }

  /** Runs the action of the address at which the window has opened. */
  start(): void {
    this.resolve();
  }

  /** Reactive. */
  current(): CurrentRoute {
    return this.route.get();
  }

  /** Adds an entry to the history. */
  go(name: string, params?: RouteParams, query?: RouteParams): void {
    this.goToPath(this.pathFor(name, params, query));
  }

  goToPath(path: string, tabId = this.tabForNextVisit()): void {
    this.leave(() => {
      this.history.push({ path, tabId });
      this.resolve();
    });
  }

  /** Takes the place of the current entry: going back must not lead to an address that leads on at once. */
  redirect(path: string, tabId = this.history.current.tabId): void {
    this.history.replace({ path, tabId });
    this.resolve();
  }

  /** Runs the action of the current address again. */
  reload(): void {
    this.resolve();
  }

  /** To be called before a jump within the page: the way back then leads to where it began. */
  beginJump(): void {
    const place = this.places?.current();
    if (place) this.history.pushWithin(place);
  }

  back(): void {
    this.step(-1);
  }

  forward(): void {
    this.step(1);
  }

  /** Reactive, like the next two. */
  get pathsAround(): ReturnType<PageHistory["pathsAround"]> {
    return this.history.pathsAround();
  }

  get canGoBack(): boolean {
    return this.history.canStep(-1);
  }

  /** Reactive. */
  get canGoForward(): boolean {
    return this.history.canStep(1);
  }

  /** For a page on which something would be lost. `mayLeave` is asked when the user goes elsewhere, and forgotten with the page. */
  setLeaveQuestion(mayLeave: (() => Promise<boolean>) | undefined): void {
    this.mayLeave = mayLeave;
  }

  /** Runs what leads to another address, once the user may and wants to leave this one. */
  whenLeft(go: () => void): void {
    this.leave(() => {
      this.mayLeave = undefined;
      go();
    });
  }

  /** An address that was opened without a tab has got one: a reload, and the way back, lead into the same. */
  setTabOfVisit(tabId: string | undefined): void {
    const visit = this.history.current;
    if (visit.tabId !== tabId) this.history.replace({ ...visit, tabId });
  }

  forgetVisits(isGone: (visit: Visit) => boolean): void {
    this.history.forget(isGone);
  }

  /** The screen of a feature may be missing from a build, or switched off. */
  has(name: string): boolean {
    return this.definitionsByName.has(name);
  }

  pathFor(name: string, params: RouteParams = {}, query: RouteParams = {}): string {
    const definition = this.definitionsByName.get(name);
    if (!definition) throw new Error(`There is no route "${name}"`);
    const search = new URLSearchParams(query).toString();
    return this.patterns.get(definition)!.build(params) + (search && `?${search}`);
  }

  /** Makes an address of a route's name or of a stored path. What leads nowhere becomes "/". */
  coerce(nameOrPath: string): string {
    if (this.definitionsByName.has(nameOrPath)) return this.pathFor(nameOrPath);
    return isOwnPath(nameOrPath) && this.find(nameOrPath) ? nameOrPath : "/";
  }

  definitionAt(path: string): RouteDefinition | undefined {
    return this.find(path)?.definition;
  }

  private leave(go: () => void): void {
    const { mayLeave } = this;
    if (!mayLeave) go();
    else {
      void mayLeave().then((isAccepted) => {
        // Another answer may have come first.
        if (isAccepted && this.mayLeave === mayLeave) go();
      });
    }
  }

  private step(offset: -1 | 1): void {
    if (this.history.canStep(offset)) this.leave(() => this.stepNow(offset));
  }

  private stepNow(offset: -1 | 1): void {
    const isWithinPage = this.history.isWithinPage(offset);
    if (isWithinPage) this.history.replace({ ...this.history.current, place: this.places?.current() });
    this.history.step(offset);
    const { place } = this.history.current;
    if (!isWithinPage) this.resolve();
    else if (place) this.places?.show(place);
  }

  private resolve(): void {
    this.mayLeave = undefined;
    const { path, tabId } = this.history.current;
    const found = this.find(path);
    const { title, action } = found?.definition ?? this.notFound;
    const { params = {}, definition } = found ?? {};
    const query = Object.fromEntries(new URLSearchParams(path.split("?")[1]));
    const context = {};
    this.route.set({ name: definition?.name, title: title || undefined, path, params, query, tabId, context });
    this.options.showPath?.(path);
    const run = async () => {
      const show = await action(params, query);
      if (this.route.getNonReactive().context === context) await show?.();
    };
    run().catch((error) => reportErrorToSentry(`The route ${definition?.name} has failed`, {}, error));
  }

  private find(path: string): { definition: RouteDefinition; params: RouteParams } | undefined {
    const [pathname] = path.split(/[?#]/, 1);
    for (const [definition, pattern] of this.patterns) {
      const params = pattern.match(pathname);
      if (params) return { definition, params };
    }
    return undefined;
  }
}

/** Begins with a single "/". After two, or after "/\", browsers take what follows for another host. */
export function isOwnPath(path: string): boolean {
  return /^\/(?![/\\])/.test(path);
}
