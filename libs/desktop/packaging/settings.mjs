// What installers of the application are made with, for every system. `pack.mjs` makes the Linux one; those for macOS and
// Windows need a signing certificate and a machine of their kind, and have not been made yet.
import path from "node:path";

const { env } = process;
const besideThis = (file) => path.join(import.meta.dirname, file);

/** "true", also with blanks or quotes around it, as build servers hand variables on. */
const isProduction = /^[\s"']*true[\s"']*$/.test(env.KESSARO_PRODUCTION ?? "");
const productName = isProduction ? "Kessaro" : "KessaroStaging";

export const flavour = {
  isProduction,
  productName,
  appId: isProduction ? "io.kessaro" : "io.kessarostaging",
  /** Where the application looks for new versions, with "/" at the end. Empty: it never updates itself. */
  releaseFeed: env.KESSARO_RELEASE_FEED ?? "",
};

export const common = {
  /** Each has a feed file of its own. */
  channels: ["latest", "beta", "alpha"],
  /** From the source folder into that of the packed program. One that is missing is left out. */
  resources: [{ from: "libs/sqlite_server/simple_fts5", to: "program/sqlite_server/simple-fts5" }],
  /** Where finished versions are published: storage that speaks S3. The feed above reads the same files. */
  upload: { endpoint: env.KESSARO_UPLOAD_ENDPOINT, bucket: env.KESSARO_UPLOAD_BUCKET },
};

export const mac = {
  /** The builder's own kind, for each processor apart: their archives are not merged. */
  processors: ["x64", "arm64"],
  publishedChannel: (channel, processor) => `${channel}-${processor}`,
  infoPlist: (version) => ({
    CFBundleName: productName,
    CFBundleIdentifier: flavour.appId,
    CFBundleExecutable: productName,
    CFBundlePackageType: "APPL",
    CFBundleShortVersionString: version,
    CFBundleVersion: version,
    LSMinimumSystemVersion: "13.0.0",
    CFBundleURLTypes: [{ CFBundleURLName: "kessaro", CFBundleTypeRole: "Viewer", CFBundleURLSchemes: ["kessaro"] }],
    NSMicrophoneUsageDescription: "Please give us access to your microphone.",
    NSCameraUsageDescription: "Please give us access to your camera.",
  }),
  /** For the application and each of its helpers, then for the archive that goes to the notary. */
  signing: (file) =>
    ["codesign", "--force", "--timestamp", "--options", "runtime"].concat(
      ["--entitlements", besideThis("entitlements.mac.plist")],
      ["--sign", env.KESSARO_MAC_IDENTITY, file],
    ),
  notarising: (archive) =>
    ["xcrun", "notarytool", "submit", archive, "--wait", "--keychain-profile"].concat(env.KESSARO_NOTARY_PROFILE),
};

export const windows = {
  processors: ["x64"],
  installerFile: (version) => `${productName}-${version}-Setup.exe`,
  installerScript: besideThis("windows_installer.nsi"),
  installerDefinitions: (version, folder, installer) => ({
    PRODUCT: productName,
    APP_ID: flavour.appId,
    VERSION: version,
    FOLDER: folder,
    INSTALLER: installer,
  }),
  /** Beside the program and the installer. They lie outside of any archive: so they are signed, and load without temporary files. */
  signed: ["**/*.node", "**/*.dll"],
  signing: (file) =>
    ["signtool", "sign", "/fd", "sha256", "/td", "sha256"].concat(
      ["/tr", env.KESSARO_TIMESTAMP_SERVER],
      ["/sha1", env.KESSARO_WINDOWS_CERTIFICATE, file],
    ),
};

export const linux = {
  processors: ["x64"],
  programFile: (version, processor) => `${productName}-${version}-linux-${processor}`,
};
