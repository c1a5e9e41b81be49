/** Of the file format's values. */
const UINT32 = 4;
const INT32 = 5;
const FLOAT32 = 6;
const BOOL = 7;
const STRING = 8;
const ARRAY = 9;
/** Of the vocabulary's tokens. */
const NORMAL = 1;
const UNKNOWN = 2;
const CONTROL = 3;
const BYTE = 6;

/**
 * Each token has a column of its own in the embedding, so there may be no more than 512 of them.
 * 261 are taken before the first word, which leaves room for 251 words.
 */
const WIDTH = 512;
const FEED_FORWARD = 32;

const u32 = (value: number) => Buffer.from(Uint32Array.of(value).buffer);
const u64 = (value: number) => Buffer.from(BigUint64Array.of(BigInt(value)).buffer);
const f32 = (value: number) => Buffer.from(Float32Array.of(value).buffer);
/**
 * The length counts bytes, not characters: the mark that stands for a blank takes three.
 */
const text = (value: string) => Buffer.concat([u64(Buffer.byteLength(value)), Buffer.from(value)]);
/**
 * The element type is written once for the whole list, so `write` must give bare values without a
 * type of their own.
 */
const list = <T>(type: number, values: T[], write: (value: T) => Buffer) =>
  Buffer.concat([u32(ARRAY), u32(type), u64(values.length), ...values.map(write)]);

/**
 * A language model of 3.5 MB that llama.cpp runs, and that answers everything with one sentence. No word may stand in
 * it twice: each token knows the one that follows it, and nothing else.
 */
export function makeTinyModel(sentence = 'Hello from the tiny model.'): Buffer {
  const tokens: [name: string, kind: number][] = [
    ['<unk>', UNKNOWN],
    ['<s>', CONTROL],
    ['</s>', CONTROL],
  ];
  for (let byte = 0; byte < 256; byte++) {
    tokens.push([`<0x${byte.toString(16).toUpperCase().padStart(2, '0')}>`, BYTE]);
  }
  // The assistant's mark has to be the last token before the words, because the loop below links
  // the first word to whatever precedes it.
  tokens.push(['<|user|>', CONTROL], ['<|assistant|>', CONTROL]);
  const next = new Map<number, number>();
  // The split keeps each blank at the head of its word: "Hello from" gives "Hello" and " from".
  // With the default sentence the mark is token 260 and the words are 261 to 265, so the links run
  // 260 to 261, 261 to 262 and so on.
  for (const word of sentence.split(/(?= )/)) {
    next.set(tokens.length - 1, tokens.length);
    tokens.push([word.replace(' ', '\u2581'), NORMAL]);
  }
  // The last word leads to token 2, `</s>`, which ends the answer.
  next.set(tokens.length - 1, 2);

  const ones = { size: [WIDTH], values: new Float32Array(WIDTH).fill(1) };
  const matrix = (columns: number, rows: number, entries: Iterable<[row: number, column: number]> = []) => {
    const values = new Float32Array(columns * rows);
    for (const [row, column] of entries) values[row * columns + column] = 1;
    return { size: [columns, rows], values };
  };
  // The block's matrices are all zero, so attention and feed-forward add nothing and a token's
  // embedding reaches the output unchanged but for its scale. Token 260 arrives with a single
  // entry in column 260; the output row of 261 has its one there, so 261 scores about 22.6 and the
  // others 0.
  const tensors = {
    'token_embd.weight': matrix(
      WIDTH,
      tokens.length,
      tokens.map((_, i) => [i, i]),
    ),
    'output_norm.weight': ones,
    'output.weight': matrix(
      WIDTH,
      tokens.length,
      Array.from(next, ([before, after]) => [after, before]),
    ),
    'blk.0.attn_norm.weight': ones,
    'blk.0.attn_q.weight': matrix(WIDTH, WIDTH),
    'blk.0.attn_k.weight': matrix(WIDTH, 32),
    'blk.0.attn_v.weight': matrix(WIDTH, 32),
    'blk.0.attn_output.weight': matrix(WIDTH, WIDTH),
    'blk.0.ffn_norm.weight': ones,
    'blk.0.ffn_gate.weight': matrix(WIDTH, FEED_FORWARD),
    'blk.0.ffn_up.weight': matrix(WIDTH, FEED_FORWARD),
    'blk.0.ffn_down.weight': matrix(FEED_FORWARD, WIDTH),
  };

  const integer = (value: number) => Buffer.concat([u32(UINT32), u32(value)]);
  const string = (value: string) => Buffer.concat([u32(STRING), text(value)]);
  const flag = (value: boolean) => Buffer.concat([u32(BOOL), Buffer.of(Number(value))]);
  // These numbers must agree with the shapes above: 512 / 16 heads makes 32 per head, and with one
  // key and value head those two matrices have 32 rows.
  const properties = {
    'general.architecture': string('llama'),
    'general.name': string('tiny'),
    'llama.vocab_size': integer(tokens.length),
    'llama.context_length': integer(131_072),
    'llama.embedding_length': integer(WIDTH),
    'llama.block_count': integer(1),
    'llama.feed_forward_length': integer(FEED_FORWARD),
    'llama.attention.head_count': integer(16),
    'llama.attention.head_count_kv': integer(1),
    'llama.rope.dimension_count': integer(32),
    'llama.attention.layer_norm_rms_epsilon': Buffer.concat([u32(FLOAT32), f32(1e-5)]),
    'tokenizer.ggml.model': string('llama'),
    'tokenizer.ggml.tokens': list(STRING, tokens, ([name]) => text(name)),
    'tokenizer.ggml.scores': list(FLOAT32, tokens, () => f32(0)),
    'tokenizer.ggml.token_type': list(INT32, tokens, ([, kind]) => u32(kind)),
    'tokenizer.ggml.bos_token_id': integer(1),
    'tokenizer.ggml.eos_token_id': integer(2),
    'tokenizer.ggml.unknown_token_id': integer(0),
    'tokenizer.ggml.add_bos_token': flag(true),
    'tokenizer.ggml.add_space_prefix': flag(false),
    'tokenizer.chat_template': string(
      "{% for m in messages %}{% if m.role == 'assistant' %}<|assistant|>{{ m.content }}</s>" +
        '{% else %}<|user|>{{ m.content }}{% endif %}{% endfor %}{% if add_generation_prompt %}<|assistant|>{% endif %}',
    ),
  };

  const described: Buffer[] = [];
  const data: Buffer[] = [];
  let offset = 0;
  for (const [name, { size, values }] of Object.entries(tensors)) {
    // Offsets count from the start of the data, not of the file. Every tensor's size is a multiple
    // of 2048 bytes, so each one begins on a 32-byte border without padding in between.
    described.push(text(name), u32(size.length), ...size.map(u64), u32(0), u64(offset));
    data.push(Buffer.from(values.buffer));
    offset += values.byteLength;
  }
  const head = Buffer.concat([
    Buffer.from('GGUF'),
    u32(3),
    u64(Object.keys(tensors).length),
    u64(Object.keys(properties).length),
    ...Object.entries(properties).flatMap(([name, value]) => [text(name), value]),
    ...described,
  ]);
  // Zeros fill the head up to the next multiple of 32, where the data begins: a head of 100 bytes
  // gets 28. The outer remainder makes it 0 instead of 32 when the head already fits.
  return Buffer.concat([head, Buffer.alloc((32 - (head.length % 32)) % 32), ...data]);
}
