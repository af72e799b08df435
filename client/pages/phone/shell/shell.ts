import { service } from "#libs/shared/service.ts";

export type PermissionAnswer = { receive: string };

/** The program around the page on a phone, which has screens of its own. All there is of it here. */
export interface PhoneShell {
  /** Reactive. */
  isConnected(): boolean;
  pushToNative(eventName: string, data: unknown): Promise<void>;
  /** What the shell may ask of the page, by name. */
  answer(handlers: Readonly<Record<string, (...args: any[]) => Promise<unknown>>>): void;
  getCurrentView(): Promise<"native" | "web" | undefined>;
  showView(view: "native" | "web"): Promise<void>;
  navigateNativeToRoute(route: string): Promise<void>;
  preferences: {
    get(key: string): Promise<string | undefined>;
    set(key: string, value: string): Promise<void>;
    remove(key: string): Promise<void>;
  };
  pushNotifications: {
    check(): Promise<PermissionAnswer>;
    request(): Promise<PermissionAnswer>;
    register(): Promise<void>;
  };
  badge: { get(): Promise<{ count: number }>; set(count: number): Promise<void>; clear(): Promise<void> };
  /** By which the keyboard on the screen can be known. */
  getKeyboardPackageId(): Promise<string | undefined>;
  onKeyboardTypeChanged(listener: () => void): void;
  /** Buttons of the phone itself above its keyboard. */
  toolbar: {
    setItems(items: readonly string[]): void;
    reset(): void;
    hideAllItems(): void;
    listenToAction(listener: (item: string) => void): () => void;
  };
}

const denied = async () => ({ receive: "denied" });

/** Without a shell, nothing happens. */
// Filled nowhere
export const phoneShell = service<PhoneShell>("phoneShell", {
  isConnected: () => false,
  async pushToNative() {},
  answer() {},
  getCurrentView: async () => undefined,
  async showView() {},
  async navigateNativeToRoute() {},
  preferences: { get: async () => undefined, async set() {}, async remove() {} },
  pushNotifications: { check: denied, request: denied, async register() {} },
  badge: { get: async () => ({ count: 0 }), async set() {}, async clear() {} },
  getKeyboardPackageId: async () => undefined,
  onKeyboardTypeChanged() {},
  toolbar: { setItems() {}, reset() {}, hideAllItems() {}, listenToAction: () => () => {} },
});
