/**
 * What only the process that starts the others knows. The main process takes it from its environment and gives it to
 * every window as the global `kessaroLaunch`; a page gives it to its workers with their name.
 */
export interface LaunchFacts {
  /** Without "/" at the end; empty: no backend. */
  backendBaseUrl: string;
  webAppBaseUrl: string;
  /** The ids of the browser extensions that may send web pages to a window; none: any may. */
  clipperExtensions: readonly string[];
  /** The id and the name of the account that counts as inviter of whoever comes by the page of study methods. */
  featuredInviter?: { userId: string; name: string };
  /** Where the pictures of animals lie that practice can show. Nothing: there are none. */
  animalPicturesBaseUrl?: string;
  /** Where the pages lie that explain things at length. Nothing: no link leads there. */
  helpPagesBaseUrl?: string;
  /** Where errors are reported, `https://KEY@HOST/PROJECT`; empty: nowhere. */
  errorReportDsn: string;
  /** A test drives the windows. */
  isAutomatedRun: boolean;
  /** A build for trying out, which people have beside the usual one. */
  isStaging: boolean;
  /**
   * The folder of all knowledge bases, in the home folder. Development and staging have one of their own: two applications at
   * once on the same databases would overwrite each other's notes.
   */
  databasesFolder: string;
  /** Newer versions can come to this installation. */
  canUpdate: boolean;
  /** This run of the main process, which names it; empty elsewhere than in windows and their workers. */
  desktopSessionId: string;
  /** The country whose way of writing dates and numbers the system uses, such as "DE", where it names one. */
  region?: string;
  /** When the window opened, the local storage of an earlier version was waiting to be taken over. */
  hasOldLocalStorage?: boolean;
  /** When the window opened, the knowledge bases of earlier runs could not be found. */
  areNotesLost?: boolean;
}

const scope = globalThis as {
  kessaroLaunch?: LaunchFacts;
  process?: { env: Record<string, string | undefined>; platform: string; versions?: { node?: string } };
  WorkerGlobalScope?: unknown;
  name?: string;
  navigator?: Navigator;
};
const node = scope.process?.versions?.node ? scope.process : undefined;

export const runtimeScope = {
  isWorker: scope.WorkerGlobalScope !== undefined,
  isUnitRun: Boolean(node?.env.VITEST),
  /** Only in Node. */
  nodePlatform: node?.platform,
  /** Empty in Node. */
  userAgent: (!node && scope.navigator?.userAgent) || "",
};

const alone: LaunchFacts = {
  backendBaseUrl: "",
  webAppBaseUrl: "",
  clipperExtensions: [],
  errorReportDsn: "",
  isAutomatedRun: false,
  isStaging: false,
  databasesFolder: "kessaro",
  canUpdate: false,
  desktopSessionId: "",
};

export const launchFacts: LaunchFacts = readLaunchFacts();

/**
 * The name under which a page starts a worker, so that the worker knows the same. Not its address: what a worker imports
 * on demand imports shared code from the bare address, and everything would be there twice. All windows have to give the same
 * name: with another one they would get a second worker, which writes to the same databases.
 */
export function withLaunchFacts(workerName: string): string {
  const ofAllWindows = { ...launchFacts, hasOldLocalStorage: undefined, areNotesLost: undefined };
  return `${workerName} ${JSON.stringify(ofAllWindows)}`;
}

function readLaunchFacts(): LaunchFacts {
  if (node) {
    const backend = withoutEndSlash(node.env.KESSARO_BACKEND);
    const isStaging = node.env.KESSARO_STAGING === "true";
    const [inviterId, ...inviterName] = node.env.KESSARO_INVITER?.split(" ") ?? [];
    return {
      backendBaseUrl: backend,
      webAppBaseUrl: withoutEndSlash(node.env.KESSARO_WEB_APP) || backend,
      clipperExtensions: node.env.KESSARO_CLIPPERS?.split(",").filter(Boolean) ?? [],
      featuredInviter: inviterId ? { userId: inviterId, name: inviterName.join(" ") } : undefined,
      errorReportDsn: node.env.KESSARO_ERROR_REPORTS ?? "",
      isAutomatedRun: Boolean(node.env.KESSARO_DEBUG_PORT),
      isStaging,
      databasesFolder: isStaging || node.env.KESSARO_DEV_SERVER ? "kessaro-dev" : alone.databasesFolder,
      canUpdate: backend !== "" || Boolean(node.env.KESSARO_RELEASE_FEED && node.env.KESSARO_PROGRAM_FILE),
      desktopSessionId: "",
    };
  }
  if (!runtimeScope.isWorker) return { ...alone, ...scope.kessaroLaunch };
  const given = scope.name?.match(/ ({.*})$/)?.[1];
  return given ? { ...alone, ...JSON.parse(given) } : alone;
}

function withoutEndSlash(address = ""): string {
  return address.replace(/\/+$/, "");
}
