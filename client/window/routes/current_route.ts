import { router } from "./page_router.ts";

/** The query parameter that names the alias by which a note is opened. */
const ALIAS_ID_PARAM = "aliasId";
export const ALIAS_ID_QUERY_PREFIX = `?${ALIAS_ID_PARAM}=`;

/** Reactive. Practice, its home, and the list of cards. */
export const isFlashcardsRoute = (): boolean => /^\/(flashcards|cards)/.test(router.current().path);

/** Whether practice stands at the address, and not the screens around it. */
export const isPractice = (path: string): boolean => /^\/flashcards(\/|$)/.test(path);
