import { sha256Hex } from "#client/runtime/values/sha256.ts";

/** Of each type the first extension is the one that new files get. */
const extensionsByType: Record<string, string[]> = {
  "image/png": ["png"],
  "image/jpeg": ["jpg", "jpeg"],
  "image/gif": ["gif"],
  "image/webp": ["webp"],
  "image/avif": ["avif"],
  "image/bmp": ["bmp"],
  "image/svg+xml": ["svg"],
  "audio/mpeg": ["mp3"],
  "audio/mp4": ["m4a"],
  "audio/aac": ["aac"],
  "audio/ogg": ["ogg", "oga", "opus"],
  "audio/wav": ["wav"],
  "audio/webm": ["weba"],
  "audio/flac": ["flac"],
  "video/mp4": ["mp4"],
  "video/webm": ["webm"],
  "application/pdf": ["pdf"],
  "text/plain": ["txt"],
  "text/markdown": ["md"],
  "text/html": ["html", "htm"],
};

/** The type may have parameters, as that of a recording has. Nothing for a type that we don't know. */
export function extensionOf(type: string): string | undefined {
  const [essence] = type.split(";", 1) as [string];
  return extensionsByType[essence.trim().toLowerCase()]?.[0];
}

/** For an upload of what was made of other files: sent again, it has the same address. */
export async function nameByContent(file: Blob): Promise<string> {
  return `${await sha256Hex(await file.arrayBuffer())}.${extensionOf(file.type)}`;
}

/** Empty when we don't know it. */
export function typeOfExtension(extension: string): string {
  const lowerCase = extension.toLowerCase();
  return Object.keys(extensionsByType).find((type) => extensionsByType[type]?.includes(lowerCase)) ?? "";
}
