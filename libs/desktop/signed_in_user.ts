import type { SettingsStore } from "./settings_store.ts";

/** Remembers whose updates these are. A sender that leaves out the creation time keeps the one known for the same user. */
export function storeUpdaterUser(settings: SettingsStore, userId?: unknown, userCreatedAt?: unknown): void {
  if (typeof userId !== "string" || userId === "" || userId === "guest") {
    settings.delete("userId", "userCreatedAt");
    return;
  }
  const isSameUser = settings.get("userId") === userId;
  settings.set("userId", userId);
  if (isCreationTime(userCreatedAt)) settings.set("userCreatedAt", userCreatedAt);
  else if (!isSameUser) settings.delete("userCreatedAt");
}

export function isCreationTime(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) > 0;
}
