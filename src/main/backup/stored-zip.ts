import { type FileHandle, open } from 'node:fs/promises'
import { crc32 } from 'node:zlib'

type Field = readonly [bytes: 2 | 4 | 8, value: number]

/** In a 4-byte field: the value stands in the 8-byte field further on. */
const ELSEWHERE: Field = [4, 0xffffffff]
const VERSION: Field = [2, 45]

/**
 * Writes a zip archive of uncompressed entries straight to the disk. The packing library sends every
 * file through a chain of streams, whose buffers pile up to hundreds of megabytes over ten thousand
 * invoices. All sizes use the 8-byte fields, so that a large archive is no special case.
 */
export class StoredZip {
  readonly #file: FileHandle
  readonly #directory: Buffer[] = []
  #entries = 0
  #end = 0

  private constructor(file: FileHandle) {
    this.#file = file
  }

  /** Fails when there is a file already. */
  static async create(path: string): Promise<StoredZip> {
    return new StoredZip(await open(path, 'wx'))
  }

  async add(
    name: string,
    modifiedAt: Date,
    content: AsyncIterable<Uint8Array> | Iterable<Uint8Array>,
  ) {
    const nameBytes = Buffer.from(name)
    const offset = this.#end
    // The header needs the checksum: its place stays free until the content is written.
    const start = offset + 50 + nameBytes.length
    let checksum = 0
    this.#end = start
    for await (const chunk of content) {
      checksum = crc32(chunk, checksum)
      await this.#write(chunk, this.#end)
      this.#end += chunk.length
    }
    const size: Field = [8, this.#end - start]
    const description: Field[] = [
      VERSION,
      [2, 0x0800], // the name is UTF-8
      [2, 0], // not compressed
      ...dosTime(modifiedAt),
      [4, checksum],
      ELSEWHERE,
      ELSEWHERE,
      [2, nameBytes.length],
    ]
    const header = [
      packed([4, 0x04034b50], ...description, [2, 20]),
      nameBytes,
      packed([2, 1], [2, 16], size, size),
    ]
    await this.#write(Buffer.concat(header), offset)
    this.#entries += 1
    this.#directory.push(
      packed([4, 0x02014b50], VERSION, ...description, [2, 64], [8, 0], [2, 0], ELSEWHERE),
      nameBytes,
      packed([2, 1], [2, 24], size, size, [8, offset]),
      packed([2, 10], [2, 32], [4, 0], [2, 1], [2, 24], ...exactTimes(modifiedAt)),
    )
  }

  /** Writes the directory and waits until everything is on the disk. */
  async finish() {
    const directory = Buffer.concat(this.#directory)
    const count: Field = [8, this.#entries]
    const directoryEnd = this.#end + directory.length
    const size: Field = [8, directory.length]
    const start: Field = [8, this.#end]
    const ending = [
      packed([4, 0x06064b50], [8, 44], VERSION, VERSION, [8, 0], count, count, size, start),
      packed([4, 0x07064b50], [4, 0], [8, directoryEnd], [4, 1]),
      packed([4, 0x06054b50], [4, 0], ELSEWHERE, ELSEWHERE, ELSEWHERE, [2, 0]),
    ]
    await this.#write(Buffer.concat([directory, ...ending]), this.#end)
    await this.#file.sync()
  }

  close(): Promise<void> {
    return this.#file.close()
  }

  async #write(bytes: Uint8Array, position: number) {
    for (let written = 0; written < bytes.length; ) {
      const rest = bytes.length - written
      written += (await this.#file.write(bytes, written, rest, position + written)).bytesWritten
    }
  }
}

function packed(...fields: readonly Field[]): Buffer {
  const buffer = Buffer.alloc(fields.reduce((length, [bytes]) => length + bytes, 0))
  let position = 0
  for (const [bytes, value] of fields) {
    if (bytes === 8) buffer.writeBigUInt64LE(BigInt(value), position)
    else buffer.writeUIntLE(value, position, bytes)
    position += bytes
  }
  return buffer
}

/**
 * Written, read and made: in steps of 100 ns since 1601. Which of two files was saved last, and
 * whether one is still the same, is told by more than the two seconds below.
 */
function exactTimes(modifiedAt: Date): Field[] {
  const time: Field = [8, (modifiedAt.getTime() + 11_644_473_600_000) * 10_000]
  return [time, time, time]
}

/** Local time, to two seconds; the format knows no year before 1980. */
function dosTime(time: Date): [Field, Field] {
  const hours = time.getHours() * 2048 + time.getMinutes() * 32 + (time.getSeconds() >> 1)
  const years = Math.max(time.getFullYear() - 1980, 0)
  return [
    [2, hours],
    [2, years * 512 + (time.getMonth() + 1) * 32 + time.getDate()],
  ]
}
