import { captureException } from "#client/diagnostics/error_reporter.ts";
import { ONE_HOUR_MS } from "#client/runtime/values/durations.ts";
import type { MadeChanges } from "../documents/made_changes.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_forms.ts";
import { BrowserStore } from "../local_store/browser_store.ts";

interface KeptChanges {
  /** The knowledge base, then the page that kept them. Earlier pages sort first. */
  key: string;
  madeChanges: MadeChanges[];
  /** The lock of the page that still has them and goes on changing them. */
  heldBy?: string;
  /** When they could not be stored at a start either. */
  refusedAt?: number;
}

/** Each try costs a heavy worker, and every window that opens would make one. */
const RETRY_REFUSED_MS = ONE_HOUR_MS;

const store = new BrowserStore<KeptChanges>("keptChanges", "keptChanges", 1);
const thisPage = `${Date.now()} ${Math.random()}`;
const keysOfThisPage = new Set<string>();

/**
 * What a page has not stored when it has to end. The browser keeps it, apart from the database, until a window opens its
 * knowledge base again, and the page that holds the lock `heldBy` has ended. Fails when the browser has no room for it.
 */
export async function keepChanges(all: MadeChanges[], heldBy?: string): Promise<void> {
  const stored = new Set(keysOfThisPage);
  for (const owner of new Set(all.map(({ knowledgeBaseId }) => knowledgeBaseId))) {
    const madeChanges = all.filter(({ knowledgeBaseId }) => knowledgeBaseId === owner);
    const key = `${owner} ${thisPage}`;
    keysOfThisPage.add(key);
    stored.delete(key);
    await store.put({ key, madeChanges, heldBy });
  }
  // Handed over later, it would undo what was written since.
  await forget(stored);
}

/** For a knowledge base whose disk was taken away. This page has nothing more to do with it. */
export async function leaveChanges(owner: KnowledgeBaseId, madeChanges: MadeChanges[]): Promise<void> {
  await store.put({ key: `${owner} ${thisPage} ${Date.now()}`, madeChanges });
}

/** All of it is stored after all. */
export const forgetOwnKeptChanges = () => forget(keysOfThisPage);

async function forget(keys: ReadonlySet<string>): Promise<void> {
  for (const key of [...keys]) {
    keysOfThisPage.delete(key);
    await store.delete(key);
  }
}

/**
 * Gives `handOver` what was kept for the knowledge base, and forgets it when that has resolved. One window at a time. Answers
 * what could not be handed over: it stays kept. If there is anything, `prepare` comes first.
 */
export async function takeKeptChanges(
  owner: KnowledgeBaseId,
  handOver: (madeChanges: MadeChanges[]) => Promise<void>,
  prepare?: () => Promise<unknown>,
): Promise<MadeChanges[]> {
  return navigator.locks.request(`kept_changes_${owner}`, async () => {
    const keys = await store.keysWithPrefix(`${owner} `);
    const records = (await Promise.all(keys.map((key) => store.get(key)))).filter((record) => record !== undefined);
    const { held = [] } = await navigator.locks.query();
    const wanted = records.filter(
      ({ refusedAt = 0, heldBy }) =>
        Math.abs(Date.now() - refusedAt) > RETRY_REFUSED_MS && !held.some(({ name }) => name === heldBy),
    );
    if (wanted.length === 0) return [];
    await prepare?.();
    const all = wanted.flatMap(({ madeChanges }) => madeChanges);
    const refused = await handOverWhatCanBe(wanted.length > 1 ? newDocumentsFirst(all) : all, handOver);
    const refusedAt = Date.now();
    if (refused.length > 0) await store.put({ key: `${owner} refused ${refusedAt}`, madeChanges: refused, refusedAt });
    for (const { key } of wanted) await store.delete(key);
    return refused;
  });
}

/** A page may have written to what one that began later has made. No window is left that could be asked for it. */
export function newDocumentsFirst(all: MadeChanges[]): MadeChanges[] {
  const withNew = all.filter(({ whole }) => whole.length > 0);
  return [
    ...withNew.map((made) => ({ ...made, changed: [], removed: [] })),
    ...all.map((made) => ({ ...made, whole: [] })),
  ];
}

/**
 * One of them may be what the heavy worker fails with, and must not hold back the others. Each failure costs a worker, and
 * only a few may end within a minute.
 */
export async function handOverWhatCanBe(
  all: MadeChanges[],
  handOver: (madeChanges: MadeChanges[]) => Promise<void>,
): Promise<MadeChanges[]> {
  const isTaken = async (some: MadeChanges[]) => {
    if (some.length === 0) return true;
    return handOver(some).then(
      () => true,
      (error) => {
        captureException(error);
        return false;
      },
    );
  };
  if (await isTaken(all)) return [];
  if (all.length === 1) return all;
  for (const [index, made] of all.entries()) {
    if (await isTaken([made])) continue;
    const rest = all.slice(index + 1);
    return (await isTaken(rest)) ? [made] : [made, ...rest];
  }
  return [];
}
