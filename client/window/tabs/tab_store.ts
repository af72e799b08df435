import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { generateId } from "#client/storage/ids/document_id.ts";

/** What a tab shows: documents, or another screen by its address. */
export interface TabContent {
  /** The layout of its panes. Empty for other screens. */
  windowString: string;
  screenPath?: string;
}

export interface Tab extends TabContent {
  id: string;
  /** As last seen, for the time until the documents have loaded. */
  cachedTitle: string;
  /** Given by the user. */
  customTitle?: string;
  kbId: string;
  /** It keeps what it shows: everything that is opened from it gets a tab of its own. */
  isLocked?: boolean;
}

interface TabStoreOptions {
  knowledgeBaseId(): string;
  /** Brings the window to what the tab shows. The answer is a call of `arrive`, at once. */
  navigate(tab: Tab): void;
  /** Runs what closes the current tab, unless the user stays at what it shows. */
  leave?(close: () => void): void;
  /** Going back must not lead to what these tabs showed earlier: they are closed, or locked. */
  forgetVisits?(ids: ReadonlySet<string>): void;
  /** What a tab shows that was opened without anything. */
  emptyTab: TabContent;
  /** Called on every change, with what `restore` can read again. */
  save?(stored: string): void;
}

const MAX_CLOSED = 20;

interface StoredTabs {
  tabs: Tab[];
  currentId?: string;
}

/** The tabs of a window, from left to right. From the first screen on there is always one. */
export class TabStore {
  private readonly list = new ReactiveVar<readonly Tab[]>([], Object.is, "tabs");
  private lastShown: Tab | undefined;
  private readonly closedTabs: { tab: Tab; index: number }[] = [];

  constructor(private readonly options: TabStoreOptions) {}

  /** Called once, before the first navigation. */
  restore(stored: string | null | undefined): void {
    const { tabs, currentId } = parse(stored);
    // Tabs of another knowledge base would show nothing here.
    const kept = tabs.filter((tab) => tab.kbId === this.options.knowledgeBaseId());
    this.list.set(kept);
    this.lastShown = kept.find((tab) => tab.id === currentId) ?? kept[0];
  }

  /** The tab that was on screen when the tabs were stored. Only once, and only before the window has come to any. */
  takeLastShown(): Tab | undefined {
    const tab = this.currentId ? undefined : this.lastShown;
    this.lastShown = undefined;
    return tab;
  }

  /** Reactive. */
  get tabs(): readonly Tab[] {
    return this.list.get();
  }

  /** Reactive. */
  get currentId(): string | undefined {
    return FastSession.currentTabId__READ_ONLY__.get();
  }

  /** Reactive. */
  get current(): Tab | undefined {
    return this.find(this.currentId);
  }

  /** The tab for what is opened next. A locked tab keeps what it shows. */
  idForNextVisit = (): string | undefined => {
    const current = this.current;
    return current?.isLocked ? generateId() : current?.id;
  };

  /** The window has come to an address: this tab shows it now. A tab that does not exist yet is made beside the current one. */
  arrive(id: string | undefined, content: TabContent): void {
    const tabId = id ?? this.currentId ?? generateId();
    const index = this.indexOf(this.currentId) + 1;
    FastSession.currentTabId__READ_ONLY__.set(tabId);
    if (this.find(tabId)) this.change(tabId, content);
    else this.insert({ ...this.newTab(content), id: tabId }, index);
  }

  /** At the end of the row, without going there. */
  createTab(content: TabContent = this.options.emptyTab): string {
    const tab = this.newTab(content);
    this.insert(tab, this.list.getNonReactive().length);
    return tab.id;
  }

  switchToTab(id: string): void {
    const tab = this.find(id);
    if (tab && id !== this.currentId) this.options.navigate(tab);
  }

  /** The next tab in the row, or the one before; after the last comes the first. */
  switchBy(offset: -1 | 1): void {
    const tabs = this.list.getNonReactive();
    const next = tabs.at((this.indexOf(this.currentId) + offset) % tabs.length);
    if (next) this.switchToTab(next.id);
  }

  closeTab(id: string): void {
    this.closeAll((tab) => tab.id === id);
  }

  closeOtherTabs(id: string): void {
    this.closeAll((tab) => tab.id !== id && !tab.isLocked);
  }

  closeRightTabs(id: string): void {
    const index = this.indexOf(id);
    this.closeAll((tab, i) => i > index && !tab.isLocked);
  }

  get hasClosedTabs(): boolean {
    return this.closedTabs.length > 0;
  }

  reopenClosed(): void {
    const closed = this.closedTabs.pop();
    if (!closed) return;
    this.insert(closed.tab, closed.index);
    this.switchToTab(closed.tab.id);
  }

  lockTab(id: string, isLocked = true): void {
    this.change(id, { isLocked });
    if (isLocked) this.options.forgetVisits?.(new Set([id]));
  }

  /** Without a title it has that of what it shows again. */
  renameTab(id: string, customTitle: string | undefined): void {
    this.change(id, { customTitle: customTitle || undefined });
  }

  cacheTitle(id: string, cachedTitle: string): void {
    if (this.find(id)?.cachedTitle !== cachedTitle) this.change(id, { cachedTitle });
  }

  move(id: string, index: number): void {
    const tab = this.find(id);
    if (!tab || this.indexOf(id) === index) return;
    const others = this.list.getNonReactive().filter((each) => each !== tab);
    this.set(others.toSpliced(index, 0, tab));
  }

  /** Changes what the tabs in the background show. */
  rewrite(change: (windowString: string) => string): void {
    const tabs = this.list.getNonReactive();
    const changed = tabs.map((tab) => {
      const windowString = tab.id === this.currentId ? tab.windowString : change(tab.windowString);
      return windowString === tab.windowString ? tab : { ...tab, windowString };
    });
    if (changed.some((tab, i) => tab !== tabs[i])) this.set(changed);
  }

  private closeAll(isClosed: (tab: Tab, index: number) => boolean): void {
    const ids = new Set(
      this.list
        .getNonReactive()
        .filter(isClosed)
        .map(({ id }) => id),
    );
    const { leave } = this.options;
    if (leave && ids.has(this.currentId!)) leave(() => this.closeNow(ids));
    else this.closeNow(ids);
  }

  private closeNow(ids: ReadonlySet<string>): void {
    const before = this.list.getNonReactive();
    const closed = before.filter(({ id }) => ids.has(id));
    if (closed.length === 0) return;
    const kept = before.filter((tab) => !closed.includes(tab));
    const currentIndex = this.indexOf(this.currentId);
    // The neighbour on the right takes over, as its place in the row does.
    const next = before.slice(currentIndex).find((tab) => kept.includes(tab)) ?? kept.at(-1);
    const isCurrentClosed = ids.has(this.currentId!);
    for (const tab of closed) if (!this.isEmpty(tab)) this.closedTabs.push({ tab, index: before.indexOf(tab) });
    this.closedTabs.splice(0, this.closedTabs.length - MAX_CLOSED);
    const remaining = next ? kept : [this.newTab(this.options.emptyTab)];
    this.set(remaining);
    if (isCurrentClosed) this.options.navigate(next ?? remaining[0]);
    this.options.forgetVisits?.(ids);
  }

  /** Nobody wants it back, and it would stand before those that are wanted. */
  private isEmpty({ customTitle, screenPath, windowString }: Tab): boolean {
    const { emptyTab } = this.options;
    return !customTitle && screenPath === emptyTab.screenPath && windowString === emptyTab.windowString;
  }

  private newTab(content: TabContent): Tab {
    return { ...content, id: generateId(), cachedTitle: "", kbId: this.options.knowledgeBaseId() };
  }

  private insert(tab: Tab, index: number): void {
    this.set(this.list.getNonReactive().toSpliced(index, 0, tab));
  }

  private change(id: string, changes: Partial<Tab>): void {
    this.set(this.list.getNonReactive().map((tab) => (tab.id === id ? { ...tab, ...changes } : tab)));
  }

  private find(id: string | undefined): Tab | undefined {
    return this.list.get().find((tab) => tab.id === id);
  }

  private indexOf(id: string | undefined): number {
    return this.list.getNonReactive().findIndex((tab) => tab.id === id);
  }

  private set(tabs: readonly Tab[]): void {
    this.list.set(tabs);
    this.options.save?.(JSON.stringify({ tabs, currentId: this.currentId }));
  }
}

function parse(stored: string | null | undefined): StoredTabs {
  try {
    const { tabs, currentId } = JSON.parse(stored ?? "") as StoredTabs;
    return { tabs: tabs.filter((tab) => tab.id && (tab.windowString || tab.screenPath)), currentId };
  } catch {
    // Nothing stored, or by another version.
    return { tabs: [] };
  }
}
