import { memoizeAsyncOnce } from "#client/runtime/waiting/memoize_async_once.ts";

export interface ZSTDCodec {
  compress(bytes: Uint8Array, level?: number): Uint8Array;
  decompress(bytes: Uint8Array): Uint8Array;
}

/** It is large: it loads when somebody first compresses something. */
export const getZSTDCodec = memoizeAsyncOnce(async (): Promise<ZSTDCodec> => {
  const { init, compress, decompress } = await import("@bokuweb/zstd-wasm");
  await init();
  return { compress, decompress };
});
