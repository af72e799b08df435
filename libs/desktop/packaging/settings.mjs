// What installers of the application are made with, for every system. `pack.mjs` makes the Linux one; those for macOS and
// Windows need a signing certificate and a machine of their kind, and have not been made yet.

/** "true", also with blanks or quotes around it, as build servers hand variables on. */
const isProduction = /^[\s"']*true[\s"']*$/.test(process.env.KESSARO_PRODUCTION ?? "");
const productName = isProduction ? "Kessaro" : "KessaroStaging";

export const flavour = {
  isProduction,
  productName,
  appId: isProduction ? "io.kessaro" : "io.kessarostaging",
  /** Where the application looks for new versions, with "/" at the end. Empty: it never updates itself. */
  releaseFeed: process.env.KESSARO_RELEASE_FEED ?? "",
};

export const common = {
  /** Each has a feed file of its own. */
  channels: ["latest", "beta", "alpha"],
  protocol: { name: "kessaro", role: "Viewer", schemes: ["kessaro", "zq"] },
  /** The prebuilt database engine is packed as it is, for the one system and processor that the installer is for. */
  rebuildsNativeModules: false,
  requiresSigning: true,
  steps: { afterPacking: "pack", afterSigning: "notarise" },
};

export const mac = {
  minimumSystemVersion: "13.0.0",
  hardenedRuntime: true,
  assessedByGatekeeper: false,
  mergesProcessorArchives: false,
  /** Of the application and its helpers. */
  entitlements: ["device.audio-input", "device.camera", "cs.allow-jit", "cs.allow-unsigned-executable-memory"].map(
    (name) => `com.apple.security.${name}`,
  ),
  schemes: ["kessaro"],
  permissionTexts: {
    microphone: "Please give us access to your microphone.",
    camera: "Please give us access to your camera.",
  },
  /** The updater reads the first one; published files are parted by processor. */
  feeds: ["generic", "s3"],
  publishedChannel: (channel, processor) => `${channel}-${processor}`,
};

export const windows = {
  installerFile: (version) => `${productName}-${version}-Setup.exe`,
  installer: "nsis",
  processors: ["x64"],
  // One for each user led to two installations side by side.
  installsForAllUsers: true,
  createsDesktopShortcut: true,
  /** Unpacked from the archive, so that they can be signed, and loaded without temporary files. */
  unpacked: ["**/*.node"],
  signed: ["**/*.node", "**/*.dll"],
  signatureHash: "sha256",
};

export const linux = {
  processors: ["x64"],
  programFile: (version, processor) => `${productName}-${version}-linux-${processor}`,
};
