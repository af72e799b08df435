/*
 * Answers requests about schools and classes from lists in memory, so that what one request adds
 * is found by the next. Whatever is shared with a class becomes a lecture with one item, and
 * reading the class brings its lectures along. The entries for administrators first pass a check
 * of the account's rights. In the end each entry is wrapped, so that a reply which a test has
 * prepared goes before the answer from the lists.
 */
import { randomUUID } from "node:crypto";
import type { Answers, Call } from "./answers.ts";
import type { TestBackend } from "./test_backend.ts";

const classPicture = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 16 9"><rect width="16" height="9" fill="teal"/></svg>',
)}`;

/** What only administrators get, whatever their device says of them. */
function forAdministrators(answers: Record<string, (call: Call) => unknown>): Answers {
  // One right that begins with "ADMIN_" is enough for all of these entries. Without it, or without
  // a user, the inner answer is not even run, so nothing is changed. An entry that returns nothing
  // is answered with null, because undefined would vanish from the JSON.
  const guarded = Object.entries(answers).map(([path, answer]): [string, Answers[string]] => [
    path,
    (call) =>
      call.user?.rights?.some((right) => right.startsWith("ADMIN_"))
        ? { body: { data: answer(call) ?? null } }
        : { refuse: "FORBIDDEN", message: "Your account may not do this." },
  ]);
  return Object.fromEntries(guarded);
}

/** Schools, and the classes that people attend together. Other answers come with `backend.reply` under the path. */
export function classAnswers(backend: TestBackend): Answers {
  // Hiding puts a new, filtered list in the place of the old one. The answers read these variables
  // at each call and so see the change.
  let schools = [{ _id: "school1", name: "Example College" }];
  let classes = [{ _id: "class1", institutionId: "school1", className: "Biology", courseCode: "BIO 1" }];
  const base = "/api/platform/classes";
  const lecturesByClass = new Map<string, { items: { itemId: string }[] }[]>();
  const outlines = new Map<string, object>();
  // An empty list is stored on the first request, so that what a caller pushes onto it is still
  // there at the next one.
  const lecturesOf = (classId: string) => {
    const lectures = lecturesByClass.get(classId) ?? [];
    lecturesByClass.set(classId, lectures);
    return lectures;
  };
  const has = (text: string, part: string) => text.toLowerCase().includes(part.toLowerCase());
  const answers: Answers = {
    "GET /api/platform/institutions": ({ query }) => ({
      body: { data: schools.filter(({ name }) => has(name, query.get("s") ?? "")) },
    }),
    "/api/platform/institutions"({ body: { name } }) {
      const school = { _id: randomUUID(), name };
      schools.push(school);
      return { body: { data: school } };
    },
    [`GET ${base}`]({ query }) {
      // Code and name are searched as one text, without regard to case: "biol" and "bio 1 b" both
      // find "BIO 1 Biology", but only within the school that was asked for.
      const data = classes.filter(
        ({ className, courseCode, institutionId }) =>
          institutionId === query.get("institutionId") && has(`${courseCode} ${className}`, query.get("s") ?? ""),
      );
      return { body: { data, pagination: { endCursor: null, hasNextPage: false } } };
    },
    [base]({ body: { className, courseCode, institutionId } }) {
      const created = { _id: randomUUID(), institutionId, className, courseCode: courseCode ?? "" };
      classes.push(created);
      return { body: { data: created } };
    },
    [`${base}/validate`]({ body: { className, institutionId } }) {
      // The name that was typed may be a part of an existing one: "bio" finds "Biology", while
      // "Biology II" does not. A find is only reported; the decision stays "allow".
      const existingClass = classes.find(
        (each) => each.institutionId === institutionId && has(each.className, className),
      );
      return { body: { data: { decision: "allow", existingClass, suggestedClasses: [], message: "" } } };
    },
    [`GET ${base}/public_search`]: ({ query }) => ({
      body: { data: classes.filter(({ className }) => has(className, query.get("q") ?? "")) },
    }),
    [`GET ${base}/shared_learning_outlines/:id`]({ params }) {
      const outline = outlines.get(params.id!);
      return outline ? { body: { data: outline } } : { refuse: "NOT_FOUND" };
    },
    [`${base}/:id/shared_learning_outlines`]({ body, params }) {
      // This id ties the two stores together: the item in the lecture names it, and the outline is
      // later fetched by it. Sharing the same outline twice gives two ids and two lectures.
      const itemId = randomUUID();
      outlines.set(itemId, body);
      const items = [{ itemType: "shared_learning_outline", itemId, title: body.title }];
      const lecture = { _id: randomUUID(), title: body.title, date: null, items };
      lecturesOf(params.id!).push(lecture);
      return { body: { data: { _id: itemId, lectureId: lecture._id } } };
    },
    // The id is looked for in the JSON of all lectures of a class, and the first class that
    // contains it wins. When there is none, classId is undefined and is missing from the answer.
    [`GET ${base}/articles/:id/shared_context`]: ({ params }) => ({
      body: {
        data: { classId: [...lecturesByClass].find(([, all]) => JSON.stringify(all).includes(params.id!))?.[0] },
      },
    }),
    [`${base}/articles/:id/study_engagement`]: () => ({ body: { data: null } }),
    [`${base}/shared_learning_outlines/:id/study_engagement`]: () => ({ body: { data: null } }),
    [`GET ${base}/:id`]({ params }) {
      const found = classes.find(({ _id }) => _id === params.id);
      // The lectures are the stored ones and no copy, so an item that an administrator removes is
      // gone at the next reading.
      return found ? { body: { data: { ...found, lectures: lecturesOf(found._id) } } } : { refuse: "NOT_FOUND" };
    },
    [`${base}/:id/articles/:itemId`]({ params }) {
      // The title is the same whatever article is shared, so a test has to look for "Shared notes"
      // and not for the name of its document.
      const items = [{ itemType: "article", itemId: params.itemId!, title: "Shared notes" }];
      const lecture = { _id: randomUUID(), title: "Cells", date: null, items };
      lecturesOf(params.id!).push(lecture);
      return { body: { data: { _id: lecture._id } } };
    },
    // From here to the membership paths a call is only acknowledged, and the lists stay as they
    // are.
    [`${base}/:id/articles/:itemId/republish`]: () => ({ body: { data: null } }),
    [`DELETE ${base}/:id/articles/:itemId`]: () => ({ body: { data: null } }),
    [`${base}/:id/membership`]: () => ({ body: { data: null } }),
    [`DELETE ${base}/:id/membership`]: () => ({ body: { data: null } }),
    ...forAdministrators({
      [`${base}/admin/classes/:id/generate_image`]: () => ({ url: classPicture }),
      [`${base}/admin/classes/:id/hide`]({ params }) {
        classes = classes.filter(({ _id }) => _id !== params.id);
      },
      "/api/platform/institutions/admin/:id/hide"({ params }) {
        schools = schools.filter(({ _id }) => _id !== params.id);
        // A hidden school takes its classes with it.
        classes = classes.filter(({ institutionId }) => institutionId !== params.id);
      },
      [`DELETE ${base}/admin/items/:type/:itemId`]({ params }) {
        // The item is removed from the lectures of every class, whatever type the path names. The
        // lecture itself stays, with an empty list if that was its only item.
        for (const lectures of lecturesByClass.values())
          for (const lecture of lectures)
            lecture.items = lecture.items.filter(({ itemId }) => itemId !== params.itemId);
      },
      [`${base}/admin/items/:type/:itemId/notification_email_preview`]: ({ body: { message, subject } }) => ({
        html: `<h1>${subject}</h1><p>${message}</p>`,
      }),
      [`${base}/items/:type/:itemId/notification_email`]: () => ({ sentCount: 2 }),
    }),
  };
  // The path of the entry is also the name under which a reply is prepared. Only undefined counts
  // as no reply, so a null is passed on as the answer. The entries for administrators are wrapped
  // too, with the reply looked up before their check.
  return Object.fromEntries(
    Object.entries(answers).map(([path, answer]) => [
      path,
      async (call) => {
        const own = backend.replyTo(path, call);
        return own === undefined ? answer(call) : { body: own };
      },
    ]),
  );
}
