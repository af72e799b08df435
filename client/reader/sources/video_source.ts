/*
 * Turns the address of a YouTube video into the note that stands for it, and makes that note only
 * if none is found. Under a lock for the video, videoSourceOf looks first for the id derived from
 * the video, then through the notes tagged as videos, and at last creates one below the note of
 * its site.
 */
import { tidyTitle } from "#client/editor/references/page_titles.ts";
import { createChildZib, idForOnly } from "#client/model/zib/new_zib.ts";
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { youtubeVideoIdOf } from "#client/records/video_addresses.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { ipcUrlToTitle } from "#client/runtime/window/desktop_host.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { derivedId } from "#client/storage/ids/document_id.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { getOrCreateWebsiteZibForHost, hostNameOf, sortPagesOf } from "./websites.ts";

const { Video } = BuiltInPowerupCode;

/** The one note that stands for a video on the web. Nothing for an address that leads to none. */
export async function videoSourceOf(address: string, knowledgeBaseId: string): Promise<ZibObject | undefined> {
  const videoId = youtubeVideoIdOf(address);
  if (!videoId) return undefined;
  // Named by the video and not by the address, so two spellings of one address wait for each other
  // instead of both creating a note.
  const name = `videoSource.${videoId}`;
  return withLock(name, async () => {
    const known = await getZibCollection(knowledgeBaseId).findOneAsync(await derivedId(name));
    return known ?? (await findVideo(videoId, knowledgeBaseId)) ?? createVideo(name, address, knowledgeBaseId);
  });
}

/** After one that was removed, the next has an id that nobody can derive. */
async function findVideo(videoId: string, knowledgeBaseId: string): Promise<ZibObject | undefined> {
  const ids = await (await getTinyGraphAsync(knowledgeBaseId)).getZibIdsTaggedWithPowerupAsync(Video);
  const videos = await getZibCollection(knowledgeBaseId).findManyAsync(ids);
  // Compares video ids, since the stored address may be spelled otherwise.
  return videos.find(
    (video) => youtubeVideoIdOf(video.getPowerupProperty(Video, PowerupSlotCodes.Video.URL) ?? "") === videoId,
  );
}

async function createVideo(name: string, address: string, knowledgeBaseId: string): Promise<ZibObject> {
  // Asked for before the write begins. If that fails the title is empty, and the address becomes
  // the key below; “Moss - YouTube” becomes “Moss”.
  const title = tidyTitle((await ipcUrlToTitle(address, "videoSource").catch(() => undefined)) ?? "");
  const id = await idForOnly(knowledgeBaseId, name);
  return writeGuarantee("addVideoSource", async () => {
    const site = await getOrCreateWebsiteZibForHost(hostNameOf(address), knowledgeBaseId);
    const video = await createChildZib(site, {
      ...id,
      key: [title.replace(/ - YouTube$/, "").trim() || address],
    });
    await video.setPowerupProperty(Video, PowerupSlotCodes.Video.URL, [address]);
    // Comes after the new note is there, so that it is sorted in with the others.
    await sortPagesOf(site);
    if (youtubeVideoIdOf(address)) void recordUsage(Trackables.LinkYoutubeVideo);
    return video;
  });
}
