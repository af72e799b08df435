import { ReactiveMap } from "#client/runtime/signals/reactive_map.ts";
import { translate } from "#client/runtime/translate.ts";

export const articleErrorKinds = [
  "NotUrl",
  "NotHttp",
  "NotFound",
  "NoContent",
  "RateLimited",
  "AccessDenied",
  "Fetch",
  "Offline",
  "Incomplete",
  "Certificate",
  "Unsupported",
  "LoginRequired",
] as const;
/** Also "Elsewhere": only another device of the user has the article so far. "Private": the server could help, and isn't asked. */
export type ArticleErrorKind = (typeof articleErrorKinds)[number] | "Elsewhere" | "PdfFile" | "Private";

/** A web page that cannot be read as an article. */
export class ArticleError extends Error {
  override readonly name = "ArticleError";
  constructor(
    readonly kind: ArticleErrorKind,
    options?: ErrorOptions,
  ) {
    super(`The page could not be read: ${kind}`, options);
  }
}

/** By the ids of sources that are on screen, or were. */
export const articleFailures = new ReactiveMap<string, ArticleErrorKind>("articleFailures");

/** What to tell of a page whose site keeps it from us. Reactive. */
export function reasonOfProtectedPage(sourceId: string): string | undefined {
  const kind = articleFailures.get(sourceId);
  return kind === "LoginRequired" || kind === "AccessDenied" ? messageOfFailure(kind) : undefined;
}

/** The host tells the status of the answer, or the words of the network. */
export function kindOfFailure({ message }: Error): ArticleErrorKind {
  const status = Number(/Failed to fetch file: (\d{3})/.exec(message)?.[1]);
  if (status === 401) return "LoginRequired";
  if (status === 403) return "AccessDenied";
  if (status === 404 || status === 410) return "NotFound";
  if (status === 429) return "RateLimited";
  if (/must use HTTP/.test(message)) return "NotHttp";
  if (/certificate|CERT_/i.test(message)) return "Certificate";
  if (/terminated|other side closed|aborted/i.test(message)) return "Incomplete";
  return navigator.onLine ? "Fetch" : "Offline";
}

const getProtectedWebPageMessage = (): string =>
  translate(
    "This page looks like it needs a login, so we can't read it. Download it as a PDF and upload that instead.",
  );

/** What to tell, and what can be done about it. */
export function messageOfFailure(kind: ArticleErrorKind): string {
  const messages: Record<Exclude<ArticleErrorKind, "Unsupported">, string> = {
    NotUrl: translate("This is not the address of a web page."),
    NotHttp: translate("Only addresses that begin with “http” or “https” can be read."),
    NotFound: translate("There is no page at this address any more."),
    NoContent: translate("There is no article on this page."),
    RateLimited: translate("The site asks for patience. Try again in a few minutes."),
    AccessDenied: translate("The site does not let this page be read here. Download it as a PDF and add that instead."),
    Fetch: translate("The site did not answer. Try again later."),
    Offline: translate("You are offline. The page can be read once you are connected."),
    Incomplete: translate("Only a part of the page arrived. Try again."),
    Certificate: translate("The site cannot prove that it is the one it claims to be, so nothing was read from it."),
    LoginRequired: getProtectedWebPageMessage(),
    PdfFile: translate("There is a PDF at this address. Download it and add the file instead."),
    Private: translate(
      "The page could not be read here. The server might help, but it is not told the addresses of private pages.",
    ),
    Elsewhere: translate("The saved article is on another device and has not arrived from there yet."),
  };
  return kind === "Unsupported" ? "" : messages[kind];
}
