import { launchFacts, runtimeScope } from "./launch_facts.ts";
import { readLocalStorage } from "./local_storage.ts";
import { detectMobileDevice, detectTablet, type MobileDevice } from "./mobile_device.ts";

const { isWorker, nodePlatform, userAgent } = runtimeScope;
const device: MobileDevice = detectMobileDevice(userAgent);
const isTablet = detectTablet(userAgent);
const isComputer = !device.isMobile && !isTablet;
const isDevelopment = Boolean(import.meta.env?.DEV);

const os = {
  isMac: nodePlatform ? nodePlatform === "darwin" : /Macintosh|Mac OS X/.test(userAgent) && isComputer,
  isWindows: nodePlatform ? nodePlatform === "win32" : /Windows/.test(userAgent),
  isLinux: nodePlatform ? nodePlatform === "linux" : /Linux|X11|CrOS/.test(userAgent) && isComputer,
  isIos: /iPhone|iPad|iPod/.test(userAgent),
  isAndroid: /Android/.test(userAgent),
};

/**
 * What this code runs in. Every process has its own copy, computed once when it loads; what a process cannot see is
 * false.
 */
export const Env = {
  isWorker,
  isServer: false,
  isClient: true,
  app: {
    isDesktop: true,
    isPhoneShell: false,
    isWeb: false,
    value: "desktop",
    /** The window's buttons sit inside the page, so toolbars leave room for them. */
    isMacDesktopLayout: os.isMac,
    /** A test drives the windows: no animations, no outside services, a clock that can be moved. */
    isAutomatedRun: launchFacts.isAutomatedRun,
    isComponentGallery: globalThis.location?.pathname === "/gallery.html",
    isUnitRun: runtimeScope.isUnitRun,
  },
  automatedRun: {
    withServer: launchFacts.isAutomatedRun && launchFacts.backendBaseUrl !== "",
    serverless: launchFacts.isAutomatedRun && launchFacts.backendBaseUrl === "",
  },
  mobile: {
    mode: { isPhone: device.isMobile, isTablet },
    isPhoneOrTablet: !isComputer,
    isIpad: /iPad/.test(userAgent),
    isIOSBrowser: os.isIos,
    isComputerWebOrApp: isComputer,
    android: { notAndroid: true },
  },
  os: { ...os, isLikeMac: os.isMac || os.isIos },
  browser: {
    isChrome: /Chrome\//.test(userAgent) && !/Edg\//.test(userAgent),
    isSafari: /Safari\//.test(userAgent) && !/Chrome\/|Chromium\//.test(userAgent),
    isFirefox: /Firefox\//.test(userAgent),
    isEdge: /Edg\//.test(userAgent),
  },
  deploy: { isDevelopment, isPreview: false, isStaging: launchFacts.isStaging, isProduction: !launchFacts.isStaging },
  productionDeploy: {
    isBeta: isBetaChannel(),
    isAlpha: isOnChannel("Alpha"),
    isDemo: false,
    isCron: false,
    isApi: false,
    isSyncing: false,
    isBulkInitialDownloadServer: false,
    isWebsocketServer: false,
  },
  // Code that a backend shares asks for the rest; here none of it is so.
  isBackend: false,
  backendServer: { isAIQuickCallServer: false, isAIPromptPipelineServer: false, isAuthAndBillingServer: false },
  serverProcesses: {
    isRenderPreview: false,
    isMainProcess: false,
    isLongPollingJobWorker: false,
    isCronWorker: false,
    useReadSecondaries: false,
    isInitialLoginDownloadWorker: false,
    isPDFWorker: false,
  },
  dev: { isScript: false },
} as const;

/** Empty: there is no backend and the application works alone. Paths are appended to it. */
export const backendBaseUrl = launchFacts.backendBaseUrl;

/** The public address of the web application, for links that leave this computer. */
export const webAppBaseUrl = launchFacts.webAppBaseUrl;

function isBetaChannel(): boolean {
  return isOnChannel("Beta") || (hasChannels() && readLocalStorage("desktopAppBetaChannel") === "true");
}

function isOnChannel(channel: "Alpha" | "Beta"): boolean {
  return hasChannels() && readLocalStorage("desktopAppChannel") === channel;
}

function hasChannels(): boolean {
  return !isDevelopment && !launchFacts.isStaging;
}
