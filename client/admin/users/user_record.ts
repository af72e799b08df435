import type { LearningHistoryDay } from "#client/cards/streaks/learning_history.ts";
import { ipAddressSchema } from "#client/settings/account/account_forms.ts";

/** What the backend tells of an account that was looked up. */
export interface LookedUpUser {
  _id: string;
  email?: string;
  recoveryEmail?: string;
  createdAt?: number;
  deviceTracker?: DeviceTracker;
  rolloutVersions?: RolloutVersions;
  knowledgeBases?: { _id: string; name?: string }[];
}

/** Which versions the user's applications are offered. */
export interface RolloutVersions {
  effectiveProductionVersion?: string;
  [name: string]: unknown;
}

/** The answers of `/admin/lookup_user_detail`, by section. */
export interface UserDetails {
  practice: { figures?: Record<string, number>; days?: LearningHistoryDay[] };
  settings: Record<string, unknown>;
  logs: { time: number; deviceId: string; s: string }[];
  [knowledgeBase: `knowledgeBase:${string}`]: { figures?: Record<string, number> };
}
export type DetailSection = keyof UserDetails;

export interface Device {
  platform?: string;
  serverType?: string;
  lastTime?: number;
  deviceName?: string;
  userAgent?: string;
  ip?: string;
  version?: string;
}

/** By the ids of the devices. It also holds entries of its own, which are none. */
export type DeviceTracker = Record<string, { v?: Device }>;

/** The one that was used last comes first. */
export function devicesIn(tracker: DeviceTracker): (Device & { id: string })[] {
  return Object.entries(tracker)
    .flatMap(([id, entry]) => (entry?.v && !id.includes(",s") ? [{ id, ...entry.v }] : []))
    .toSorted((a, b) => (b.lastTime ?? 0) - (a.lastTime ?? 0));
}

export function ipAddressForDisplay(address: unknown): string {
  try {
    return ipAddressSchema.parse(address);
  } catch {
    return "Unknown";
  }
}
