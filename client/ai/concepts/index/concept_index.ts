import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { onlineFlag } from "#client/storage/sync/online.ts";
import type { ConceptSurface } from "#client/ui/needs.ts";
import { webAppBaseUrl } from "#libs/shared/env.ts";
import { BloomFilter, type BloomSpec } from "./bloom_filter.ts";
import { type ConceptOccurrence, firstMentions, scanWordsForConcepts } from "./concept_words.ts";

interface ConceptIndexManifest {
  version: string | number;
  bloomSpec: BloomSpec;
  sources: Readonly<Record<string, { bloomFile: string; uppercaseFile: string } | undefined>>;
}

interface ConceptIndex {
  /** In lower case. */
  names: BloomFilter;
  /** Those whose case matters, such as "DNA". */
  exactNames: ReadonlySet<string>;
}

const FOLDER = "/data/concept-indexes/";
const TRY_AGAIN_MS = 60_000;

/** Reactive through `getReactive`. */
const loadedConceptNames = new WaitableFlag("loadedConceptNames");
const loadingConceptNames = new WaitableFlag("loadingConceptNames");
let general: ConceptIndex | undefined;
let medicalVendor: ConceptIndex | undefined;
let manifest: Promise<ConceptIndexManifest> | undefined;
/** After a failure, for a while. Texts on screen ask again when it ends. */
const restsAfterFailure = new WaitableFlag("conceptNamesRestAfterFailure");

/** Whether a word names something that people learn about. False while the lists are not there. */
export const isKnownConceptName = (name: string): boolean => isIn(general, name);

/** The same for the medical encyclopedia, which has a definition of each of its terms. */
export const isMedicalVendorConceptName = (name: string): boolean => isIn(medicalVendor, name);

function isIn(index: ConceptIndex | undefined, name: string): boolean {
  const plain = name.trim().replace(/\s+/g, " ");
  return index !== undefined && (index.names.has(plain.toLowerCase()) || index.exactNames.has(plain));
}

/** Reactive. Asking for the lists brings them. */
export function areConceptNamesThere(): boolean {
  const areThere = loadedConceptNames.getReactive();
  if (!areThere) loadInTheBackground();
  return areThere;
}

/** Reactive. */
export function areConceptUnderlinesShownIn(surface: ConceptSurface): boolean {
  if (surface === "editor") return UserDataStore.showConceptUnderlinesInEditor.get();
  if (surface === "queue") return UserDataStore.showConceptUnderlinesInQueue.get();
  return surface !== "ai-chat" || UserDataStore.showConceptUnderlinesInAITutor.get();
}

/** The terms to underline in a text. Reactive: while the lists are on their way there are none. */
export function findConceptsInText(
  text: string,
  surface: ConceptSurface,
  ofTheNote: readonly ConceptOccurrence[] = [],
): ConceptOccurrence[] {
  if (!areConceptNamesThere() || !areConceptUnderlinesShownIn(surface)) return [];
  return firstMentions(text, [
    ...ofTheNote,
    ...scanWordsForConcepts(text, isMedicalVendorConceptName),
    ...scanWordsForConcepts(text, isKnownConceptName),
  ]);
}

const EXTRACTED_CONCEPTS = "EXTRACTED_CONCEPTS";

/** Terms that AI has found in a note before, where the text has them. */
export function extractedConceptsIn(text: string, zib: ZibObject): ConceptOccurrence[] {
  const concepts = zib.getAIData()?.[EXTRACTED_CONCEPTS];
  if (!Array.isArray(concepts)) return [];
  return concepts.flatMap(({ text: name }: { text?: unknown }) => {
    const start = typeof name === "string" && name ? text.toLowerCase().indexOf(name.toLowerCase()) : -1;
    return start < 0 ? [] : [{ text: name as string, start, end: start + (name as string).length }];
  });
}

/** After a change of the lists that people want. */
export async function reloadConceptNames(): Promise<void> {
  loadedConceptNames.set(false);
  await loadConceptNamesAsync(true);
}

function loadConceptNamesAsync(force = false): Promise<void> {
  return loadingConceptNames.withLock(async () => {
    if (loadedConceptNames.triggered && !force) return;
    manifest ??= fetchManifest();
    try {
      const lists = await manifest;
      [general, medicalVendor] = [
        await buildConceptIndex(lists, namesOfGeneralLists()),
        await buildConceptIndex(lists, namesOfVendorLists()),
      ];
      loadedConceptNames.set(true);
    } catch (error) {
      manifest = undefined;
      restsAfterFailure.set(true);
      setTimeout(() => restsAfterFailure.set(false), TRY_AGAIN_MS);
      throw error;
    }
  });
}

/** Each text that is drawn asks for it. Without a network, or right after a failure, none of them gets it. */
function loadInTheBackground(): void {
  const mayLoad = !restsAfterFailure.getReactive() && onlineFlag.getReactive();
  if (!mayLoad || loadingConceptNames.triggered) return;
  loadConceptNamesAsync().catch((error) => console.warn("The lists of terms could not be loaded", error));
}

function namesOfGeneralLists(): string[] {
  const lists = [
    ["biology-concepts", UserDataStore.enableBiologyConceptPopups],
    ["computer-science-concepts", UserDataStore.enableComputerScienceConceptPopups],
    ["physics-concepts", UserDataStore.enablePhysicsConceptPopups],
    ["chemistry-concepts", UserDataStore.enableChemistryConceptPopups],
    ["wiki-medical-concepts", UserDataStore.enableMedicineConceptPopups],
  ] as const;
  return withExtraLists(lists.filter(([, setting]) => setting.getNonReactive()).map(([name]) => name));
}

const namesOfVendorLists = () =>
  withExtraLists(UserDataStore.enableAMBOSSConceptPopups.getNonReactive() ? ["amboss-concepts"] : []);

const withExtraLists = (names: readonly string[]) =>
  UserDataStore.enableExtraConcepts.getNonReactive() ? [...names, ...names.map((name) => `${name}-extra`)] : [...names];

async function fetchManifest(): Promise<ConceptIndexManifest> {
  const response = await fetch(`${webAppBaseUrl}${FOLDER}manifest.json`);
  if (!response.ok) throw new Error("Failed to fetch concept index manifest");
  return response.json();
}

async function buildConceptIndex(lists: ConceptIndexManifest, names: readonly string[]): Promise<ConceptIndex> {
  const filter = BloomFilter.createEmpty(lists.bloomSpec);
  const exactNames = new Set<string>();
  for (const name of names) {
    const source = lists.sources[name];
    if (!source) continue;
    const [bytes, text] = await Promise.all([
      fetchBloomFile(source.bloomFile, filter.bytes.length),
      fetchListFile(source.uppercaseFile).then((response) => response?.text()),
    ]);
    if (bytes.length > 0) filter.mergeOr(bytes);
    for (const line of text?.split("\n") ?? []) if (line.trim()) exactNames.add(line.trim());
  }
  return { names: filter, exactNames };
}

/** Nothing when it is missing: the other lists do without it. */
async function fetchBloomFile(file: string, length: number): Promise<Uint8Array> {
  const bytesOf = async (response: Response | undefined) => new Uint8Array((await response?.arrayBuffer()) ?? []);
  const response = await fetchListFile(file);
  const bytes = await bytesOf(response);
  const isPage = response?.headers.get("content-type")?.toLowerCase().startsWith("text/html");
  // A page of the site in its place may come from the cache, kept while the file was not there yet.
  return isPage && bytes.length !== length ? bytesOf(await fetchListFile(file, { cache: "reload" })) : bytes;
}

async function fetchListFile(file: string, options?: RequestInit): Promise<Response | undefined> {
  const response = await fetch(`${webAppBaseUrl}${FOLDER}${file}`, options);
  if (response.ok) return response;
  console.warn(`Failed to fetch concept file: ${file}`);
}
