import type { PlaceInOutline } from "#client/editor/outline/view/outline_view.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";

/*
 * Where each document was read last on this device, for the next start. The local storage is there before any document
 * opens, and takes what a window says while it closes.
 */
const KEY = "readingPlaces";
const MOST_PLACES = 200;

export function readingPlaceOf(zibId: string): PlaceInOutline | undefined {
  return readPlaces().get(zibId);
}

export function noteReadingPlace(zibId: string, place: PlaceInOutline): void {
  // Other windows have noted theirs meanwhile.
  const places = readPlaces();
  places.delete(zibId);
  if (place.scrollTop > 0) places.set(zibId, place);
  localStorageIfAny()?.setItem(KEY, JSON.stringify([...places].slice(-MOST_PLACES)));
}

/** The latest at the end. */
function readPlaces(): Map<string, PlaceInOutline> {
  try {
    return new Map(JSON.parse(readLocalStorage(KEY) ?? "[]"));
  } catch {
    // By another version.
    return new Map();
  }
}
