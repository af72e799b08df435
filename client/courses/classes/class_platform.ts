/*
 * Talks to the backend about schools, their classes and what is shared in them. Requests go mainly
 * through `ask`, which checks a reply against a zod schema and unwraps its `data`. Joining and
 * leaving also change a synced setting, once the server has agreed. Another group of functions
 * reads refusals, and takes an existing class, proposals or a readable message out of the error.
 * Suggestions for a school come from a long polling job instead, and a failure there gives an
 * empty list, not a rejection.
 */
import { z } from "zod";
import { translate } from "#client/runtime/translate.ts";
import { Accounts } from "#client/settings/account/accounts.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { callServerApi, idInPath } from "#client/storage/backend/backend_request.ts";
import {
  LONG_POLLING_JOB_NOT_FOUND,
  LongPollingJobKind,
  runLongPollingJob,
} from "#client/storage/backend/long_polling_jobs.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { DomainError } from "#libs/shared/domain_error.ts";
import type { HTTPMethod } from "#libs/shared/http_request.ts";

/** Classes of schools, as the backend keeps them for everybody who takes part. Every function rejects with its refusal. */

const BASE = "/api/platform/classes";
const INSTITUTIONS = "/api/platform/institutions";
/**
 * Also the most that a single request of `listInstitutionClasses` asks for.
 */
const PAGE_SIZE = 30;
const MOST_SUGGESTIONS = 5;

const classRecord = z.object({
  _id: z.string(),
  institutionId: z.string(),
  className: z.string(),
  courseCode: z.string().nullish(),
});
export type ClassRecord = z.infer<typeof classRecord>;

/**
 * A name that is blank after trimming fails to parse. A blank course code becomes null, so there
 * is one way to say that a class has none. The key itself must be present: an entry without
 * `courseCode` is refused.
 */
const classSuggestion = z
  .object({ className: z.string().trim().min(1), courseCode: z.string().trim().nullable() })
  .transform(({ className, courseCode }) => ({ className, courseCode: courseCode || null }));
export type ClassSuggestion = z.infer<typeof classSuggestion>;

const institution = z.object({ _id: z.string(), name: z.string() });
export type Institution = z.infer<typeof institution>;

const sharedItem = z.object({ itemType: z.string(), itemId: z.string(), title: z.string() });
export type SharedClassItem = z.infer<typeof sharedItem>;

/**
 * Something that is no ISO date reads as null, so one bad date does not make the whole class fail
 * to parse.
 */
const classLecture = z.object({
  _id: z.string(),
  title: z.string().nullish(),
  date: z.iso.date().nullish().catch(null),
  items: z.array(sharedItem).nullish(),
});
export type ClassLecture = z.infer<typeof classLecture>;

const classDetail = classRecord.extend({ lectures: z.array(classLecture) });

/**
 * Suggestions are parsed one by one and bad ones dropped, because in a plain array schema a single
 * failure would refuse the whole reply. Of three entries with one blank name, two remain, and
 * anything but an array counts as no suggestions. `decision` may be any string, so an unknown one
 * still parses.
 */
const validation = z.object({
  decision: z.string(),
  existingClass: classRecord.nullish(),
  canonicalClass: z.object({ className: z.string().nullish(), courseCode: z.string().nullish() }).nullish(),
  suggestedClasses: z
    .array(z.unknown())
    .catch([])
    .transform((entries) => entries.flatMap((entry) => classSuggestion.safeParse(entry).data ?? [])),
  message: z.string().nullish(),
});
export type ClassValidation = z.infer<typeof validation>;

export interface NewClass {
  institutionId: string;
  className: string;
  courseCode: string | null;
  /** What is known of it, for the check of its name. */
  classContext: string | null;
}

/** In the order of joining. */
export const classesJoined = createSetting<string[]>({
  key: "classesJoined",
  syncType: SettingSyncType.Sync,
  defaultValue: [],
});

/**
 * `schema` describes only what stands inside `data`; other keys beside it are let through and then
 * left behind. The method falls back to GET, so a call that changes something has to name its own.
 */
async function ask<T>(path: string, schema: z.ZodType<T>, method: HTTPMethod = "GET", data?: object): Promise<T> {
  const reply = await callServerApi(path, { method, data, schema: z.looseObject({ data: schema }) });
  return reply.data as T;
}

/** Classes of all schools whose name has the words. */
export const searchPublicClasses = async (q: string, limit = 6): Promise<ClassRecord[]> =>
  (await ask(
    `${BASE}/public_search?${new URLSearchParams({ q, limit: String(limit) })}`,
    z.array(classRecord).nullish(),
  )) ?? [];

/**
 * For requests whose answer nobody reads.
 */
const anything = z.unknown();
const pathOf = (classId: string) => `${BASE}/${idInPath(classId)}`;

/** Classes of a school whose name has the text. */
export async function listInstitutionClasses(
  institutionId: string,
  s: string,
  most = PAGE_SIZE,
): Promise<ClassRecord[]> {
  // Grows page by page until it holds `most` classes or the server has no more.
  const found: ClassRecord[] = [];
  const page = z.looseObject({
    data: z.array(classRecord).nullish(),
    pagination: z.object({ endCursor: z.string().nullish(), hasNextPage: z.boolean().nullish() }).nullish(),
  });
  for (let after = ""; found.length < most; ) {
    // The last page asks only for what is still wanted: with `most` at 50, the first request asks
    // for 30 and the second for 20.
    const limit = String(Math.min(PAGE_SIZE, most - found.length));
    // Until a cursor is known, the spread adds no `after` to the query, which asks for the first
    // page.
    const query = new URLSearchParams({ institutionId, s, limit, ...(after && { after }) });
    // Does not go through `ask`, because that hands back only `data`, and the cursor stands beside
    // it in `pagination`.
    const { data, pagination } = await callServerApi(`${BASE}?${query}`, { schema: page });
    found.push(...(data ?? []));
    after = pagination?.endCursor ?? "";
    // Going on takes both a cursor to start from and the server's word that more follows. A reply
    // without `pagination` therefore ends the loop.
    if (!after || !pagination?.hasNextPage) break;
  }
  return found;
}

export const createClass = (data: NewClass): Promise<ClassRecord> => ask(BASE, classRecord, "POST", data);
export const validateClass = (data: NewClass): Promise<ClassValidation> =>
  ask(`${BASE}/validate`, validation, "POST", data);

export const getClass = (classId: string) => ask(pathOf(classId), classDetail);

/** What others have shared there under this name. */
export async function findClassItemByTitle(classId: string, title: string) {
  // Loads the whole class, then goes through its lectures in their order, so the first of several
  // items with the same title is found. Lectures without items are passed over.
  const { lectures } = await getClass(classId);
  const wanted = normalTitle(title);
  return lectures.flatMap(({ items }) => items ?? []).find((item) => normalTitle(item.title) === wanted);
}

/**
 * The form in which titles are compared: “ Cell   Biology ” and “cell biology” both become “cell
 * biology”. A blank title takes the name of an untitled document, so it matches items that are
 * listed under that name.
 */
export const normalTitle = (title: string) =>
  (title.trim() || translate("Untitled document")).replace(/\s+/g, " ").toLowerCase();

const created = z.looseObject({ _id: z.string(), lectureId: z.string().nullish() });

/** Answers the lecture in which it stands. */
export async function addArticleToClass(
  classId: string,
  articleId: string,
  article: { documentCreatedAt: number; sourceText: string | null; timezone: string },
): Promise<string> {
  const { _id } = await ask(`${pathOf(classId)}/articles/${idInPath(articleId)}`, created, "POST", article);
  // Not awaited: the article is already shared, and the caller need not wait for the usage record.
  void recordUsage("April2026CommunityV2SharedToCourse");
  return _id;
}

export const removeArticleFromClass = (classId: string, articleId: string) =>
  ask(`${pathOf(classId)}/articles/${idInPath(articleId)}`, anything, "DELETE", {});

export const republishClassArticle = (classId: string, articleId: string, sourceText: string | null) =>
  ask(`${pathOf(classId)}/articles/${idInPath(articleId)}/republish`, anything, "POST", { sourceText });

export async function primeArticle(
  articleId: string,
  article: { articleTitle: string; sourceMarkdown: string | null },
): Promise<void> {
  const data = { ...article, aiCreditsTrackingBucket: "community" };
  // Does not go through `ask`, since nothing of the reply is used. A rejection still reaches the
  // caller.
  await callServerApi(`/api/platform/articles/${idInPath(articleId)}/prime`, { method: "POST", data });
}

export async function shareLearningOutlineToClass(classId: string, outline: object) {
  const shared = await ask(`${pathOf(classId)}/shared_learning_outlines`, created, "POST", outline);
  void recordUsage("April2026CommunityV2SharedToCourse");
  return shared;
}

/** As lectures list it: an article, or the plan of a file. */
interface AddressedItem {
  type: string;
  id: string;
}

export interface StudyEngagement {
  viewed: boolean;
  saved: boolean;
  interacted: boolean;
}

/**
 * Only the type “article” leads to the articles; every other type is addressed as a shared
 * learning outline.
 */
const pathOfItem = ({ id, type }: AddressedItem) =>
  `${BASE}/${type === "article" ? "articles" : "shared_learning_outlines"}/${idInPath(id)}`;

/** Where it was shared. */
export const getSharedContext = (item: AddressedItem) =>
  ask(`${pathOfItem(item)}/shared_context`, z.looseObject({ classId: z.string().nullish().catch(null) }));

/** What the reader has done with it. */
export const recordStudyEngagement = (item: AddressedItem, engagement: StudyEngagement) =>
  ask(`${pathOfItem(item)}/study_engagement`, anything, "POST", engagement);

export async function joinClass(classId: string): Promise<void> {
  await ask(`${pathOf(classId)}/membership`, anything, "POST", {});
  // Comes after the request, so a refused membership leaves the setting as it was. The set keeps a
  // class that is joined again from being listed twice, and leaves it at its first place in the
  // order.
  await classesJoined.set((joined) => [...new Set([...joined, classId])], NOT_FOR_UNDO);
  void recordUsage("April2026CommunityV2JoinedCourse");
}

export async function leaveClass(classId: string): Promise<void> {
  await ask(`${pathOf(classId)}/membership`, anything, "DELETE", {});
  // Again only after the server has agreed. For a class that is not listed, the filter removes
  // nothing.
  await classesJoined.set((joined) => joined.filter((id) => id !== classId), NOT_FOR_UNDO);
}

/* For administrators, and for all users at once. */

export const hideClassAsAdmin = (classId: string) =>
  ask(`${BASE}/admin/classes/${idInPath(classId)}/hide`, anything, "POST", {});
export const hideInstitutionAsAdmin = (institutionId: string) =>
  ask(`${INSTITUTIONS}/admin/${idInPath(institutionId)}/hide`, anything, "POST", {});
/**
 * Deletion, preview and sending all build on this, so they address an item in the same way.
 */
const itemInPath = ({ itemId, itemType }: SharedClassItem) => `items/${idInPath(itemType)}/${idInPath(itemId)}`;
export const deleteClassItemAsAdmin = (item: SharedClassItem) =>
  ask(`${BASE}/admin/${itemInPath(item)}`, anything, "DELETE", {});

/** Takes the place of the picture that the class had. Answers its address. */
export const generateClassImageAsAdmin = async (classId: string): Promise<string> =>
  (await ask(`${BASE}/admin/classes/${idInPath(classId)}/generate_image`, z.object({ url: z.url() }), "POST", {})).url;

/** What an administrator writes to the members of a class about something that was shared there. */
export interface ItemMail {
  subject: string;
  message: string;
}

/** The whole mail, as its readers would see it. */
export const previewItemNotificationEmail = async (item: SharedClassItem, content: ItemMail): Promise<string> => {
  const path = `${BASE}/admin/${itemInPath(item)}/notification_email_preview`;
  return (await ask(path, z.object({ html: z.string() }), "POST", content)).html;
};
export const sendItemNotificationEmail = (item: SharedClassItem, content: ItemMail) =>
  ask(`${BASE}/${itemInPath(item)}/notification_email`, anything, "POST", content);

export const searchInstitutions = (name: string): Promise<Institution[]> =>
  ask(`${INSTITUTIONS}?${new URLSearchParams({ s: name })}`, z.array(institution));
export const createInstitution = (name: string): Promise<Institution> =>
  ask(INSTITUTIONS, institution, "POST", { name });

/** Nothing when nobody knows any. Asked twice at a time, it is one question. */
export function suggestClassesForSchool(asked: { school: string; classContext: string }): Promise<ClassSuggestion[]> {
  // Trimmed before the key is made, so outer blanks do not turn one question into two, and a blank
  // school or context asks nothing.
  const [school, classContext] = [asked.school.trim(), asked.classContext.trim()];
  if (!enableAIFeatures(AiFeature.ClassManagement) || !school || !classContext) return Promise.resolve([]);
  // JSON keeps the parts apart: simply joined by blanks, “a b” with “c” and “a” with “b c” would
  // share a key. The user's id is part of it, so that one account does not get the pending answer
  // of another.
  const key = JSON.stringify([Accounts.userId(), school, classContext]);
  const pending = pendingSuggestions.get(key) ?? readSuggestions(school, classContext);
  pendingSuggestions.set(key, pending);
  // The entry goes as soon as the job has settled. This joins questions asked at the same time but
  // remembers no answers: asking again later starts a new job.
  return pending.finally(() => pendingSuggestions.delete(key));
}

/**
 * Declared below the function that uses it, which works because that function is called only once
 * the module has been evaluated.
 */
const pendingSuggestions = new Map<string, Promise<ClassSuggestion[]>>();

/**
 * A failed job, a reply that is not JSON and one without a list of suggestions all give an empty
 * list, so callers see no difference between a failure and no suggestions. Only the console tells.
 */
async function readSuggestions(school: string, classContext: string): Promise<ClassSuggestion[]> {
  try {
    const input = { promptName: "zibby_get_class_for_school", school, classContext };
    const reply = await runLongPollingJob<string>(LongPollingJobKind.GroundedSchoolUtility, {
      userId: Accounts.userId(),
      input,
    });
    const suggestions = JSON.parse(reply).suggestions;
    if (!Array.isArray(suggestions)) return [];
    // An absent course code is turned into null first, because the schema refuses a missing key.
    // Entries that still don't fit are dropped without losing the others.
    const read = suggestions.flatMap(
      (entry) => classSuggestion.safeParse({ ...entry, courseCode: entry?.courseCode ?? null }).data ?? [],
    );
    // Repeats go before the cut, or they would use up some of the five places.
    return withoutRepeats(read).slice(0, MOST_SUGGESTIONS);
  } catch (error) {
    console.error("Failed to get class suggestions for school", error);
    return [];
  }
}

/**
 * Case and outer blanks don't count: the code “BIO 1 ” with the name “Biology” gives “bio
 * 1::biology”. Without a code the key is “::biology”, so the same name with and without a code
 * counts as two classes.
 */
const keyOf = ({ className, courseCode }: ClassSuggestion) =>
  `${courseCode?.trim() ?? ""}::${className.trim()}`.toLowerCase();

/**
 * Keeps the first entry of each key and the given order. For the keys a, b, a, the third entry has
 * index 2, but `indexOf` finds its key at 0, so it goes.
 */
function withoutRepeats(suggestions: readonly ClassSuggestion[]): ClassSuggestion[] {
  const keys = suggestions.map(keyOf);
  return suggestions.filter((_, index) => keys.indexOf(keys[index]!) === index);
}

/** What a refusal proposes in place of the class. The official name comes first. */
export function getCanonicalClassSuggestions(error: unknown): ClassSuggestion[] {
  const { canonicalClass, suggestedClasses } = extensionsOf(error);
  // The official class stands in front, so it is the one kept when the suggestions repeat it. If
  // it is absent, the undefined entry fails to parse below and drops out.
  const entries = [canonicalClass, ...(Array.isArray(suggestedClasses) ? suggestedClasses : [])];
  return withoutRepeats(entries.flatMap((entry) => classSuggestion.safeParse(entry).data ?? []));
}

/**
 * A record that does not fit the schema counts as none, so a class from here has its id and its
 * institution.
 */
export const getExistingClassFromError = (error: unknown): ClassRecord | null =>
  classRecord.safeParse(extensionsOf(error).existingClass).data ?? null;

/** What a refused school was probably meant to be. */
export function suggestedInstitutionOf(error: unknown): { existing?: Institution; name?: string } {
  const { existingInstitution, suggestedInstitutionName } = extensionsOf(error);
  const existing = institution.safeParse(existingInstitution).data;
  const name = typeof suggestedInstitutionName === "string" ? suggestedInstitutionName.trim() : "";
  // The name that the refusal proposes wins over that of the existing school. With neither, both
  // fields are undefined.
  return { existing, name: name || existing?.name.trim() };
}

/**
 * Accepts whatever was thrown. Null, a string or an error without `extensions` gives an empty
 * object, so callers can take keys from it without checking first, but must check the values,
 * which are unknown.
 */
function extensionsOf(error: unknown): Record<string, unknown> {
  const extensions = (error as DomainError | undefined)?.extensions;
  return extensions && typeof extensions === "object" ? (extensions as Record<string, unknown>) : {};
}

export function getClassSharingErrorMessage(error: unknown): string {
  // Codes are read from a `DomainError` alone; anything else goes to the default case.
  const { code, message = "" } = error instanceof DomainError ? error : { code: "", message: "" };
  switch (code) {
    case "OUT_OF_AI_CREDITS":
      return translate("You have hit the AI request limit.");
    case "AI_CREDITS_BUSY":
      return translate(
        "Too many AI requests are running on your account right now. Please wait for them to finish and try again.",
      );
    case LONG_POLLING_JOB_NOT_FOUND:
      return translate("The lookup could not be found.");
    default:
      // The first text that is not empty wins: the message of the domain error, that of another
      // error, then the general one. A thrown string is no `Error` and gets the general text.
      return message || (error instanceof Error && error.message) || translate("Failed to create course.");
  }
}

/** Such as "BIO 1 Biology". */
export const formatClassLabel = ({
  className,
  courseCode,
}: {
  className: string;
  /**
   * Blank, null and missing codes are all left out, and the label is then the name alone, without
   * a space in front.
   */
  courseCode?: string | null;
}): string => [courseCode?.trim(), className.trim()].filter(Boolean).join(" ");
