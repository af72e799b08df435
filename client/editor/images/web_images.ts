import { keepWebImage } from "#client/model/files/stored_images.ts";
import { findZibThisWasMergedInto } from "#client/model/merging/merge_history.ts";
import { toDayText } from "#client/model/todos/calendar_days.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { failures } from "#client/runtime/needs.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import {
  getIndexedDBKeysWithPrefix,
  getIndexedDBKeyValue,
  removeIndexedDBKeyValue,
  setIndexedDBKeyValue,
} from "#client/storage/local_store/device_key_value_store.ts";
import { webImagesInTable } from "../clipboard/unsettled_text.ts";
import { completeImage } from "./complete_image.ts";
import { keepImageWords } from "./image_words.ts";

/** What is still to be fetched for a line. It waits on the device: an import brings more than are fetched before the window closes. */
interface WaitingImages {
  urls: readonly string[];
  /** On which something could not be fetched. */
  failedOn: readonly string[];
}

/** Whoever is offline, or whose page is, tries again. After so many days the picture is most likely gone. */
const DAYS_OF_FAILURES = 3;

/** Lines of other knowledge bases wait until that one is open. */
const waiting = () => `webImages:${currentKnowledgeBaseId()}:`;

const soon = new NamedTimer("keepWebImages", () => void keepWaitingImages(), 0);

/** Brings images of web pages into the knowledge base, one after the other. The line shows them from there from then on. */
export async function keepWebImages(zibId: string, urls: readonly string[]): Promise<void> {
  try {
    const key = waiting() + zibId;
    const known = await getIndexedDBKeyValue<WaitingImages>(key);
    await setIndexedDBKeyValue(key, { urls: [...new Set([...(known?.urls ?? []), ...urls])], failedOn: [] });
    soon.startIfNotRunning();
  } catch (error) {
    failures().report(error, "keeping images of a page");
  }
}

/** Also of those in the cells of a table. */
export async function keepWebImagesOfTable(table: ZibObject): Promise<void> {
  for (const { zibId, urls } of await webImagesInTable(table)) await keepWebImages(zibId, urls);
}

/** After a start, and when the network is back. */
export function followWaitingImages(): void {
  soon.startIfNotRunning();
  globalThis.addEventListener("online", () => soon.startIfNotRunning());
}

/** One pass over what waits. Of several windows one does it, and the next finds nothing left. */
async function keepWaitingImages(): Promise<void> {
  const prefix = waiting();
  await navigator.locks
    .request(`keepWebImages:${prefix}`, async () => {
      for (const key of await getIndexedDBKeysWithPrefix(prefix)) await keep(key, key.slice(prefix.length));
    })
    .catch((error) => failures().report(error, "keeping images of a page"));
}

async function keep(key: string, zibId: string): Promise<void> {
  const { urls = [], failedOn = [] } = (await getIndexedDBKeyValue<WaitingImages>(key)) ?? {};
  const owner = currentKnowledgeBaseId();
  const isThere = (await getZibCollection(owner).findOneAsync(zibId)) ?? (await findZibThisWasMergedInto(zibId, owner));
  const files: string[] = [];
  const failed: string[] = [];
  for (const url of isThere ? urls : []) {
    const kept = await keepWebImage(url);
    if (!kept) {
      failed.push(url);
      continue;
    }
    files.push(kept);
    await completeImage(zibId, url, (image) => ({ ...image, url: kept }));
  }
  const days = [...new Set([...failedOn, toDayText(new Date(currentTimeMs()))])];
  const isLastDay = days.length >= DAYS_OF_FAILURES;
  // Others may have come into the line meanwhile. The next pass, which they have asked for, takes them.
  const now = await getIndexedDBKeyValue<WaitingImages>(key);
  const added = now?.urls.filter((url) => !urls.includes(url)) ?? [];
  const left = [...(isLastDay ? [] : failed), ...added];
  if (left.length > 0) await setIndexedDBKeyValue(key, { urls: left, failedOn: isLastDay ? [] : days });
  else await removeIndexedDBKeyValue(key);
  void keepImageWords(zibId, files);
}
