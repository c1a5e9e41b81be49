/** How many numbers tell one voice from another. */
export const EMBEDDING_DIM = 512;

/** Above it, two voices are taken for one person's. */
export const SAME_VOICE = 0.6;

/** The mean of several samples of a voice. */
export function computeCentroid(embeddings: ArrayLike<number>[]): Float32Array {
  const centroid = new Float32Array(EMBEDDING_DIM);
  if (!embeddings.length) return centroid;
  return centroid.map(
    (_, i) => embeddings.reduce((sum, embedding) => sum + (embedding[i] as number), 0) / embeddings.length,
  );
}

/** From 1, the same voice, to -1; 0 when one of them is silence. */
export function cosineSimilarity(a: ArrayLike<number>, b: ArrayLike<number>): number {
  let product = 0;
  let energyA = 0;
  let energyB = 0;
  for (let i = 0; i < a.length; i++) {
    const [left, right] = [a[i] as number, b[i] as number];
    product += left * right;
    energyA += left * left;
    energyB += right * right;
  }
  return product === 0 ? 0 : product / Math.sqrt(energyA * energyB);
}
