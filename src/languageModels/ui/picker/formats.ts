/** How long something will still take. */
export const formatETA = (seconds: number): string =>
  seconds < 60 ? `${Math.round(seconds)}s` : `${Math.floor(seconds / 60)}m ${Math.round(seconds % 60)}s`;

const units = ['Bytes', 'KB', 'MB', 'GB', 'TB', 'PB', 'EB', 'ZB', 'YB'];

export function formatBytes(bytes: number, decimals = 2): string {
  // 1536 bytes give index 1 and `1.5 KB`. Below 1 the logarithm would be negative or infinite, so
  // the index is 0; `Number` drops trailing zeros.
  const index = bytes < 1 ? 0 : Math.min(Math.floor(Math.log(bytes) / Math.log(1024)), units.length - 1);
  return `${Number((bytes / 1024 ** index).toFixed(Math.max(decimals, 0)))} ${units[index]}`;
}
