import { useEffect } from "react";
import { DeviceStoredValue } from "#client/settings/device_stored_value.ts";
import { localStorageIfAny } from "#libs/shared/local_storage.ts";

/** An image or a film of a content service, in several sizes. */
interface MediaItem {
  /** In full size. */
  url?: string;
  formats?: Readonly<Record<string, { url?: string }>>;
}
/** The service wraps it in one way or another. */
type DeliveredMedia = MediaItem | { data?: MediaItem | { attributes?: MediaItem } };

/** `toAddress` makes an address of a path at the service. */
export function pickMediaFormatUrl(
  media: DeliveredMedia | undefined,
  toAddress: (path: string) => string,
  { format, fallback }: { format?: string; fallback?: string } = {},
): string | undefined {
  const item = unwrapped(media);
  const url = (format && format !== "full" && item?.formats?.[format]?.url) || item?.url;
  if (!url) return fallback;
  const [, path] = /\.com\/(.*)$/s.exec(url) ?? [];
  if (path !== undefined) return toAddress(path);
  return /^https?:\/\//.test(url) ? url : toAddress(url);
}

function unwrapped(media: DeliveredMedia | undefined): MediaItem | undefined {
  const item = media && "data" in media ? media.data : (media as MediaItem | undefined);
  return item && "attributes" in item ? item.attributes : (item as MediaItem | undefined);
}

/** Nothing for an address that would give something away or could be changed on its way. */
export function getSafeShowMediaUrl(address: string | undefined): string | undefined {
  const url = address ? URL.parse(address) : null;
  return url?.protocol === "https:" && !url.username && !url.password ? url.href : undefined;
}

const volume = new DeviceStoredValue<number>({
  key: "preferences:video-volume",
  defaultValue: 1,
  isValid: (value) => typeof value === "number" && value >= 0 && value <= 1,
});
const muted = new DeviceStoredValue<boolean>({
  key: "preferences:video-muted",
  defaultValue: false,
  isValid: (value) => typeof value === "boolean",
});

/** In a view component: how loud films are on this device. */
export function useVideoVolumePreference() {
  useEffect(migrateVideoVolumePreference, []);
  return { volume: volume.useValue(), muted: muted.useValue(), toggleMute, changeVolume };
}

/** A film is as loud as the last one was, and the next one as loud as this one. */
export function keepVolumeOf(film: HTMLVideoElement): void {
  migrateVideoVolumePreference();
  film.volume = volume.get();
  film.muted = muted.get();
  film.onvolumechange = () => {
    volume.set(film.volume);
    muted.set(film.muted);
  };
}

function toggleMute(): void {
  const isSilent = volume.get() === 0;
  if (isSilent) volume.set(1);
  muted.set(!isSilent && !muted.get());
}

function changeVolume(value: number): void {
  volume.set(value);
  muted.set(false);
}

const MIGRATED = "preferences:video-volume-migrated";
const LOWEST_MIGRATED = 0.8;

/** Films were once very quiet, and people set low volumes by accident. Later choices stay, so it does this once on each device. */
function migrateVideoVolumePreference(): void {
  const storage = localStorageIfAny();
  if (!storage || storage.getItem(MIGRATED)) return;
  storage.setItem(MIGRATED, "true");
  volume.set(Math.max(volume.get(), LOWEST_MIGRATED));
  muted.set(false);
}
