import { Y_LAST_LOCAL_TIME } from "#client/records/document_fields.ts";
import { LazyKeyedMap, NamedFlagMap } from "#client/runtime/values/lazy_keyed_map.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_id.ts";
import { JobCategory } from "../jobs/job_categories.ts";
import { localStore } from "../jobs/needs.ts";
import { runJob } from "../jobs/run_job.ts";
import { getKeyValueStoreValue, setKeyValueStoreValue } from "../local_store/key_value_store.ts";
import { type ChangeRange, countChanges, readChanges } from "../local_store/stored_changes.ts";
import { TabSyncedSession } from "../worker/tab_synced_session.ts";
import { getExclusiveWriteLockConsumerTimestamp } from "./exclusive_moment.ts";
import { waitUntilDoneRunningWindowReceivers } from "./window_receivers.ts";

const PAGE_SIZE = 1000;
/** After a write, how long the consumers wait for more. */
const RUN_DELAY_MS = 1000;

/** Work that follows after writes, such as making the cards of changed notes. It runs where the database is written. */
export interface Consumer {
  /** Names it for good: how far it has come is stored under this name. */
  topic: string;
  collectionName: string;
  /** Whether something is missing that it needs. Then it is passed over and gets the changes later: who calls it off asks for a run. */
  mustWait?(knowledgeBaseId: KnowledgeBaseId): boolean;
  /**
   * Gets everything that was written or removed since its last run, in pages. A page may come again after a crash. What it
   * writes comes back to it in the next run, so it must not write what is there already.
   */
  run(changes: { knowledgeBaseId: KnowledgeBaseId; ids: string[]; removedIds: string[] }): Promise<void>;
}

/** Up to where the changes of a knowledge base have been handled. */
export interface ConsumerStartPoint {
  bottomTime: number;
  lastFullBottomTime: number;
  /** Within `bottomTime`, the last document that was handled. */
  paginationZibId?: string;
  finished: boolean;
}

const consumers: Consumer[] = [];
const waiting = new Set<KnowledgeBaseId>();
const runLocks = new NamedFlagMap("runConsumerJobs");
const timePerTopic = new LazyKeyedMap<string, { milliseconds: number }>(() => ({ milliseconds: 0 }));
const timer = new NamedTimer("runConsumerJobs", () => runWaiting(), RUN_DELAY_MS);

export function registerConsumer(consumer: Consumer): void {
  consumers.push(consumer);
}

/** Has the consumers of a knowledge base run soon. Every write calls it. */
export function runConsumersNextTime(owner: KnowledgeBaseId, collectionName: string): void {
  if (!consumers.some((consumer) => consumer.collectionName === collectionName)) return;
  waiting.add(owner);
  timer.startIfNotRunning();
}

/** Runs what waits, and resolves when nothing is left to do for these knowledge bases, or for all. */
export async function finishConsumerJobs(owners?: readonly KnowledgeBaseId[]): Promise<void> {
  if (consumers.length === 0) return;
  // What windows have just handed over asks for its run when it is in the database.
  await waitUntilDoneRunningWindowReceivers();
  const isMeant = (owner: KnowledgeBaseId) => owners?.includes(owner) ?? true;
  await localStore().flushToDatabaseStore("consumerJobs", owners);
  do {
    await Promise.all([...waiting].filter(isMeant).map(runConsumersOf));
    // A run takes its knowledge base off the list when it begins, and somebody else may have begun it.
    for (const [owner, lock] of runLocks.entries()) if (isMeant(String(owner))) await lock.waitUntilFalse();
  } while ([...waiting].some(isMeant));
}

/** Runs the consumers now. Calls that come during a run share the next one, which covers what was written before them. */
export async function runConsumersOf(owner: KnowledgeBaseId): Promise<void> {
  if (consumers.length === 0) return;
  await runLocks.get(owner).runOneSimultaneously(async () => {
    waiting.delete(owner);
    await runJob(JobCategory.CONSUMERS, `runConsumerJobs.${owner}`, async (setDebugState) => {
      // What windows are in the middle of belongs to this run.
      await getExclusiveWriteLockConsumerTimestamp();
      await localStore().flushToDatabaseStore("consumerJobs", [owner]);
      for (const consumer of consumers) {
        if (consumer.mustWait?.(owner)) continue;
        setDebugState(consumer.topic);
        await runConsumer(owner, consumer);
      }
    });
  });
}

export function getConsumerTopics(): string[] {
  return consumers.map(({ topic }) => topic);
}

export async function getConsumerStartPoint(owner: KnowledgeBaseId, topic: string): Promise<ConsumerStartPoint> {
  const stored = await getKeyValueStoreValue(owner, startPointKey(topic));
  return stored ? JSON.parse(stored) : { bottomTime: 0, lastFullBottomTime: 0, finished: false };
}

/** How long each consumer took, the slowest first. */
export function sortedTimePerConsumer(): [string, number][] {
  const times = [...timePerTopic.entries()].map(([topic, { milliseconds }]): [string, number] => [topic, milliseconds]);
  return times.sort(([, a], [, b]) => b - a);
}

/** A failed run has put this thread into the database-error state. */
function runWaiting(): void {
  // Each by itself: the disk of one may take nothing.
  for (const owner of waiting) finishConsumerJobs([owner]).catch(() => {});
}

async function runConsumer(owner: KnowledgeBaseId, consumer: Consumer): Promise<void> {
  const { progress, numZibToConsume } = TabSyncedSession.runningConsumers;
  const startedAt = performance.now();
  let point = await getConsumerStartPoint(owner, consumer.topic);
  const count = await countChanges(owner, changesSince(consumer.collectionName, point));
  numZibToConsume.set(count);
  for (let done = 0; done < count; ) {
    progress.set(done);
    const page = await readChanges(owner, changesSince(consumer.collectionName, point), PAGE_SIZE);
    if (page.length === 0) break;
    const idsWhere = (removed: number) => page.filter((row) => row.removed === removed).map(({ _id }) => _id);
    await consumer.run({ knowledgeBaseId: owner, ids: idsWhere(0), removedIds: idsWhere(1) });
    done += page.length;
    const { time: bottomTime, _id: paginationZibId } = page.at(-1)!;
    const finished = done >= count;
    const lastFullBottomTime = finished ? bottomTime : point.lastFullBottomTime;
    point = { bottomTime, lastFullBottomTime, paginationZibId, finished };
    // Else a crash could leave the page marked as handled and lose what came of it.
    await localStore().flushToDatabaseStore("consumerJobs", [owner]);
    await setKeyValueStoreValue(owner, startPointKey(consumer.topic), JSON.stringify(point));
  }
  progress.set(undefined);
  timePerTopic.get(consumer.topic).milliseconds += performance.now() - startedAt;
}

/** What was written or removed after the start point. The `StoreClock` sees to it that later flushes bring later times. */
function changesSince(collectionName: string, from: ConsumerStartPoint): ChangeRange {
  const { bottomTime: afterTime, paginationZibId: afterId = "" } = from;
  return { collectionName, timeField: Y_LAST_LOCAL_TIME, afterTime, afterId, upTo: Number.MAX_SAFE_INTEGER };
}

function startPointKey(topic: string): string {
  return `consumerJobStartPoint.${topic}`;
}
