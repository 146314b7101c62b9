"""What an ordinary XML parser finds in Live's files. Prints one JSON record for each path it is given."""
import gzip
import hashlib
import json
import re
import sys
import xml.etree.ElementTree as ET

CLIP_LISTS = [
    "DeviceChain/MainSequencer/ClipSlotList/ClipSlot/ClipSlot/Value/*",
    "DeviceChain/MainSequencer/ClipTimeable/ArrangerAutomation/Events/*",
    "DeviceChain/MainSequencer/Sample/ArrangerAutomation/Events/*",
    "TakeLanes/TakeLanes/TakeLane/ClipAutomation/Events/*",
]


def below(elements, path):
    return [found for element in elements for found in element.findall(path)]


def set_counts(live):
    tracks = live.findall("Tracks/*")
    owners = tracks + live.findall("MainTrack") + live.findall("MasterTrack")
    returns = live.findall("Tracks/ReturnTrack")
    clips = [clip for path in CLIP_LISTS for clip in below(tracks, path)]
    return {
        "tracks": len(tracks) - len(returns),
        "returns": len(returns),
        "clips": len(clips),
        "notes": len(below(clips, "Notes/KeyTracks/KeyTrack/Notes/MidiNoteEvent")),
        "devices": len(below(owners, "DeviceChain/DeviceChain/Devices/*")),
        "lanes": len(below(owners, "AutomationEnvelopes/Envelopes/AutomationEnvelope")),
        "clipsByPlace": [len(below(tracks, path)) for path in CLIP_LISTS],
        "clipEnvelopes": len(below(clips, "Envelopes/Envelopes/ClipEnvelope")),
        "expressions": len(below(clips, "Notes/PerNoteEventStore/EventLists/*/Events/*")),
        "locators": len(live.findall("Locators/Locators/Locator")),
        "grooves": len(live.findall("GroovePool/Grooves/Groove")),
    }


def contents(devices):
    """Chains, plug-ins, macros and files, wherever they are in the devices."""
    inside = [element for device in devices for element in device.iter()]
    tags = {one.tag for one in inside}

    def tagged(pattern):
        wanted = {tag for tag in tags if re.fullmatch(pattern, tag)}
        return [one for one in inside if one.tag in wanted]

    value = lambda element, path: [found.get("Value") for found in element.findall(path)]
    digits = lambda element: "".join((element.text or "").split()).encode()
    return {
        "chains": [one.tag for one in tagged(r".*Branch(Preset)?")],
        "plugins": [
            [one.tag, value(one, "Uid/*"), value(one, "ParameterSettings/*/ParameterId")]
            for one in tagged("Vst3?Preset")
        ],
        "states": [
            hashlib.sha1(digits(one)).hexdigest()
            for one in tagged("ProcessorState|ControllerState|Buffer|Blob")
        ],
        "macros": [value(one, "Manual") for one in tagged(r"MacroControls\.\d+")],
        "macroNames": [one.get("Value") for one in tagged(r"MacroDisplayNames\.\d+")],
        "mappings": [value(one, "*") for one in tagged("KeyMidi")],
        "files": [value(one, "FileRef/*") for one in tagged("SampleRef|MxD?PatchRef")],
    }


def kind_of(element):
    """The name under which an element's paths count wherever it stands, and that of its place."""
    if element.find("Manual") is not None:
        return "Parameter", element.tag
    if re.search(r"Clip$|Branch(Preset)?$|^GroupDevicePreset$|^TakeLane$", element.tag):
        return element.tag, element.tag
    is_device = element.find("On") is not None and element.find("LockedScripts") is not None
    if is_device and not re.search("^Mixer$|Sequencer$", element.tag):
        return element.tag, "*"
    return None, element.tag


def add_paths(element, above, paths):
    root, step = kind_of(element) if len(element) else (None, element.tag)
    path = (above + "/" if above else "") + (step.split(".")[0] + ".N" if "." in step else step)
    paths.update([path, root or path])
    for kid in element:
        add_paths(kid, root or path, paths)


def facts(file):
    content = ET.parse(gzip.open(file)).getroot()[0]
    paths = set()
    add_paths(content, "", paths)
    is_set = content.tag == "LiveSet"
    devices = content.findall(".//DeviceChain/DeviceChain/Devices/*") if is_set else [content]
    return {
        "counts": set_counts(content) if is_set else {},
        "contents": contents(devices),
        "paths": sorted(paths),
    }


json.dump([facts(file) for file in sys.argv[1:]], sys.stdout)
