import type { ZibObject } from "#client/model/zib/zib_object.ts";

/** By source: how to get to a second of a video that is on screen. */
const seekers = new Map<string, (seconds: number) => void>();
/** Where a video begins that somebody opens for one of its moments. */
const starts = new Map<string, number>();

export async function playVideoFrom(source: ZibObject, seconds: number): Promise<void> {
  const seek = seekers.get(source._id);
  if (seek) return seek(seconds);
  starts.set(source._id, seconds);
  await source.zoomIntoZib();
}

/** Once: opened again, it begins at its beginning. */
export function takeStartOfVideo(sourceId: string): number {
  const start = starts.get(sourceId) ?? 0;
  starts.delete(sourceId);
  return start;
}

/** Answers what takes it away again. */
export function enterVideo(sourceId: string, seek: (seconds: number) => void): () => void {
  seekers.set(sourceId, seek);
  return () => {
    if (seekers.get(sourceId) === seek) seekers.delete(sourceId);
  };
}
